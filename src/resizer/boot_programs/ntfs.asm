; The boot area of an NTFS volume that starts the file LOADER, in SIZE bytes. The first sector reads the others, which
; find the file through the index of the root folder. The parameters are left empty: they are the volume's.

%include "boot_sector.inc"

drive               equ BOOT_SECTOR + 36
mftCluster          equ BOOT_SECTOR + 48
recordSize          equ BOOT_SECTOR + 64    ; in clusters; if negative, the power of two of its bytes
CODE                equ 84

; Memory. A table of runs is a word that says how many bytes of runs follow.
LIST                equ 0x0800              ; an attribute list
LIST_SIZE           equ 0x2800
FILE_RUNS           equ 0x3000
MFT_RUNS            equ 0x5000
RUNS_SIZE           equ 0x2000
BASE_RECORD         equ 0x9000
OTHER_RECORD        equ 0xA000
RECORD_LIMIT        equ 0x1000
INDEX_BLOCK         equ 0xB000
INDEX_BLOCK_LIMIT   equ 0x4000

ROOT_FOLDER         equ 5
ATTRIBUTE_LIST      equ 0x20
DATA                equ 0x80
INDEX_ROOT          equ 0x90
INDEX_ALLOCATION    equ 0xA0
DEEPEST_INDEX       equ 32

struc Run
.first:         resd 1                      ; in sectors
.count:         resd 1
endstruc

struc Record                                ; an index block begins the same way
.signature:     resd 1
.sequenceAt:    resw 1
.sequenceCount: resw 7
.attributesAt:  resw 1
endstruc

struc Attribute
.type:          resd 1
.length:        resd 1
.isNonResident: resb 1
.nameLength:    resb 3
.flags:         resw 1                      ; compressed, encrypted, sparse
.id:            resw 1
.valueLength:   resd 1                      ; of a non-resident one: its first cluster within the file
.valueAt:       resd 3
.runsAt:        resd 4
.size:          resq 1
endstruc

struc ListEntry
.type:          resd 1
.length:        resw 1
.nameLength:    resb 10
.record:        resq 1
.id:            resw 1
endstruc

INDEX_BLOCK_SIZE    equ 8                   ; places in the index root
ROOT_NODE           equ 16
BLOCK_NODE          equ 24                  ; in an index block

struc IndexEntry
.record:        resq 1
.length:        resd 1
.flags:         resb 68
.nameLength:    resw 1
.name:
endstruc
HAS_CHILD           equ 1
IS_LAST             equ 2

        bits 16
        org BOOT_SECTOR

        jmp short start
        nop
        db "NTFS    "
        times 21 - ($ - $$) db 0
        db 0xF8                             ; a hard disk
        times 36 - ($ - $$) db 0
        db 0x80, 0, 0x80, 0
        times CODE - ($ - $$) db 0

start:  SET_UP
        mov eax, 1
        mov bx, [bytesPerSector]
        add bx, BOOT_SECTOR
        shr bx, 4
.sector:
        cmp bx, (BOOT_SECTOR + SIZE + 15) >> 4
        jae main
        call readSector
        jmp .sector

        READ_SECTOR_AND_FAIL

diskErrorText:  db "A disk read error occurred", 0
missingText:    db LOADER, " is missing", 0
compressedText: db LOADER, " is compressed", 0
restartText:    db 13, 10, "Press Ctrl+Alt+Del to restart", 13, 10, 0

        times 510 - ($ - $$) db 0
        dw 0xAA55

; Others read here which loader the volume starts.
%strlen NAME_LENGTH LOADER
        dw NAME_LENGTH
name:   dw __?utf16?__(LOADER)
        dw 4, __?utf16?__("$I30")

recordSectors:  dd 0
blockSize:      dd 0
baseNumber:     dd 0                        ; of the record in BASE_RECORD
wanted:         db 0                        ; the type of the attribute that is being opened
runs:           dw 0                        ; its table, if it isn't resident
value:          dw 0                        ; else its value
length:         dd 0                        ; in bytes; 0: there is no such attribute
flags:          dw 0

main:   call openMft
        call findLoader
        mov cl, DATA
        mov di, FILE_RUNS
        call openAttribute
        mov si, compressedText
        cmp word [flags], 0
        jne fail
        cmp dword [length], 0
        je missing
        mov bx, LOADER_SEGMENT
        call readValue
        START_LOADER

; The MFT's first record tells where the others lie.
openMft:
        movzx eax, byte [sectorsPerCluster]
        mov cl, [recordSize]
        test cl, cl
        js .inBytes
        mul cl
        jmp .sized
.inBytes:
        neg cl
        mov al, 1
        shl eax, cl
        call bytesToSectors
.sized: mov [recordSectors], eax
        mov [MFT_RUNS + 2 + Run.count], eax
        mul word [bytesPerSector]
        cmp ax, RECORD_LIMIT
        ja diskError
        mov eax, [mftCluster]
        call clustersToSectors
        mov [MFT_RUNS + 2 + Run.first], eax
        mov word [MFT_RUNS], Run_size
        xor eax, eax
        mov cl, DATA
        mov di, MFT_RUNS
        jmp openAttribute

; Goes down the root folder's tree of names. Returns the loader's record in EAX.
findLoader:
        mov eax, ROOT_FOLDER
        mov cl, INDEX_ALLOCATION
        mov di, FILE_RUNS
        call openAttribute
        mov cl, INDEX_ROOT
        xor di, di
        call openAttribute
        mov si, [value]
        test si, si
        jz diskError
        mov eax, [si + INDEX_BLOCK_SIZE]
        cmp eax, INDEX_BLOCK_LIMIT
        ja diskError
        mov [blockSize], eax
        add si, ROOT_NODE
        mov bp, DEEPEST_INDEX
.node:  add si, [si]
.entry: test byte [si + IndexEntry.flags], IS_LAST
        jnz .down
        call compareName
        je .found
        ja .down
        mov ax, [si + IndexEntry.length]
        call skip
        jmp .entry
.down:  test byte [si + IndexEntry.flags], HAS_CHILD
        jz missing
        dec bp
        jz diskError
        add si, [si + IndexEntry.length]
        mov eax, [si - 8]
        call readIndexBlock
        mov si, INDEX_BLOCK + BLOCK_NODE
        jmp .node
.found: mov eax, [si + IndexEntry.record]
        ret

; Compares the name of the entry at SI with the loader's. No letter outside ASCII has its capital inside.
compareName:
        pusha
        movzx cx, byte [si + IndexEntry.nameLength]
        add si, IndexEntry.name
        xor bx, bx
.letter:
        cmp bx, cx
        je .sameSoFar
        cmp bx, NAME_LENGTH
        je .sameSoFar
        lodsw
        cmp ax, 'a'
        jb .capital
        cmp ax, 'z'
        ja .capital
        sub ax, 'a' - 'A'
.capital:
        mov di, bx
        inc bx
        add di, di
        cmp ax, [name + di]
        je .letter
        popa
        ret
.sameSoFar:
        cmp cx, NAME_LENGTH
        popa
        ret

; EAX: its number, which counts clusters, or pieces of 512 bytes where a cluster holds several blocks.
readIndexBlock:
        pushad
        xchg ebx, eax
        mov eax, [blockSize]
        call bytesToSectors
        xchg ecx, eax
        xchg eax, ebx
        cmp cl, [sectorsPerCluster]
        jb .inPieces
        call clustersToSectors
        jmp .read
.inPieces:
        shl eax, 9
        call bytesToSectors
.read:  mov si, FILE_RUNS
        mov di, INDEX_BLOCK
        mov edx, "INDX"
        call readProtected
        popad
        ret

; Reads the record EAX to DI.
readRecord:
        pushad
        mov ecx, [recordSectors]
        mul ecx
        mov si, MFT_RUNS
        mov edx, "FILE"
        call readProtected
        popad
        ret

; As readRuns, but to DI, for a structure with the signature EDX. Puts back the last word of each 512 bytes.
readProtected:
        mov bx, di
        shr bx, 4
        call readRuns
        cmp [di + Record.signature], edx
        jne diskError
        mov cx, [di + Record.sequenceCount]
        mov si, [di + Record.sequenceAt]
        add si, di
        lodsw
        dec cx
.piece: add di, 510
        scasw
        jne diskError
        sub di, 2
        movsw
        loop .piece
        ret

; Reads CX sectors from the sector EAX on of the file with the table SI, to the segment BX.
readRuns:
        pushad
.sector:
        push eax
        lea di, [si + 2]
        mov dx, [si]
.run:   sub dx, Run_size
        jb diskError
        cmp eax, [di + Run.count]
        jb .found
        sub eax, [di + Run.count]
        add di, Run_size
        jmp .run
.found: add eax, [di + Run.first]
        call readSector
        pop eax
        inc eax
        loop .sector
        popad
        ret

; Reads all of the attribute that was opened to the segment BX.
readValue:
        pushad
        mov eax, [length]
        mov si, [value]
        test si, si
        jz .fromRuns
        push es
        mov es, bx
        xor di, di
        xchg cx, ax
        rep movsb
        pop es
        popad
        ret
.fromRuns:
        call bytesToSectors
        xchg cx, ax
        xor eax, eax
        mov si, [runs]
        call readRuns
        popad
        ret

; Opens the attribute of type CL of the record EAX, in whichever records it lies. DI: the table for its runs.
openAttribute:
        pushad
        mov [baseNumber], eax
        push di
        mov di, BASE_RECORD
        call readRecord
        call readList
        mov dx, [length]
        pop di
        call beginAttribute
        test dx, dx
        jnz .byList
        mov di, BASE_RECORD
        or bp, -1
        call takePiece
        popad
        ret
.byList:
        mov si, LIST
        add dx, si
.entry: call isWanted
        jne .next
        mov di, BASE_RECORD
        mov eax, [si + ListEntry.record]
        cmp eax, [baseNumber]
        je .take
        mov di, OTHER_RECORD
        call readRecord
.take:  mov bp, [si + ListEntry.id]
        call takePiece
.next:  mov ax, [si + ListEntry.length]
        call skip
        cmp si, dx
        jb .entry
        popad
        ret

; Whether the list's entry at SI is. A file's other streams have names.
isWanted:
        cmp cl, DATA
        jne .byType
        cmp byte [si + ListEntry.nameLength], 0
        jne .done
.byType:
        cmp [si + ListEntry.type], cl
.done:  ret

; Reads the base record's attribute list, if it has one.
readList:
        pushad
        mov cl, ATTRIBUTE_LIST
        mov di, INDEX_BLOCK                 ; free until the search goes down the tree
        call beginAttribute
        mov di, BASE_RECORD
        or bp, -1
        call takePiece
        mov eax, [length]
        test eax, eax
        jz .done
        cmp eax, LIST_SIZE - RECORD_LIMIT   ; whole sectors are read
        ja diskError
        mov bx, LIST >> 4
        call readValue
.done:  popad
        ret

; CL: its type. DI: its table, 0 for one that is always resident.
beginAttribute:
        mov [wanted], cl
        mov [runs], di
        and word [value], 0
        and dword [length], 0
        test di, di
        jz .done
        and word [di], 0
.done:  ret

; Adds what the record at DI has of the wanted attribute, under the id BP or, with -1, under any.
takePiece:
        pushad
        mov si, di
        add si, [di + Record.attributesAt]
.attribute:
        mov eax, [si + Attribute.type]
        cmp eax, -1
        je .done
        cmp al, [wanted]
        jne .next
        cmp al, DATA
        jne .byId
        cmp byte [si + Attribute.nameLength], 0
        jne .next
.byId:  cmp bp, -1
        je .found
        cmp bp, [si + Attribute.id]
        je .found
.next:  mov ax, [si + Attribute.length]
        call skip
        jmp .attribute
.found: mov eax, [si + Attribute.valueLength]
        cmp byte [si + Attribute.isNonResident], 0
        jne .nonResident
        mov [length], eax
        and word [flags], 0                 ; whatever they say, nothing is packed in a record
        add si, [si + Attribute.valueAt]
        mov [value], si
        jmp .done
.nonResident:
        test eax, eax
        jnz .runs
        mov eax, [si + Attribute.size]
        mov [length], eax
        mov ax, [si + Attribute.flags]
        mov [flags], ax
.runs:  add si, [si + Attribute.runsAt]
        call addRuns
.done:  popad
        ret

; Unpacks the runs at SI. Those that the table has no room for can't be read.
addRuns:
        mov di, [runs]
        xor ebp, ebp                        ; each start counts from the one before
.run:   mov bx, [di]
        cmp bx, RUNS_SIZE - 2 * Run_size
        ja .done
        lodsb
        test al, al
        jz .done
        push ax
        and al, 15
        call takeNumber
        call clustersToSectors
        mov [di + bx + 2 + Run.count], eax
        pop ax
        shr al, 4
        call takeNumber
        add ebp, eax
        mov eax, ebp
        call clustersToSectors
        mov [di + bx + 2 + Run.first], eax
        add word [di], Run_size
        jmp .run
.done:  ret

; Takes a signed number of AL bytes from SI into EAX.
takeNumber:
        movzx cx, al
        xor eax, eax
        jcxz .done
        add si, cx
        push si
        dec si
        movsx eax, byte [si]
        jmp .more
.byte:  dec si
        shl eax, 8
        mov al, [si]
.more:  loop .byte
        pop si
.done:  ret

; Advances SI by a length AX that was read from the disk.
skip:   test ax, ax
        jz diskError
        add si, ax
        jc diskError
        ret

clustersToSectors:
        push edx
        movzx edx, byte [sectorsPerCluster]
        mul edx
        pop edx
        ret

; Rounds up.
bytesToSectors:
        push ecx
        push edx
        movzx ecx, word [bytesPerSector]
        lea eax, [eax + ecx - 1]
        xor edx, edx
        div ecx
        pop edx
        pop ecx
        ret

        times SIZE - ($ - $$) db 0
