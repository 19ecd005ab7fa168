; The boot sector of a FAT volume that starts the file LOADER. With FAT32 defined for that, else for FAT12 and FAT16.
; The parameters are left empty: they are the volume's. NAME_AT puts the loader's name where others look for it, and
; VARIANT tells those apart that have it in the same place.

%include "boot_sector.inc"

reservedSectors     equ BOOT_SECTOR + 14
fatCount            equ BOOT_SECTOR + 16
%ifdef FAT32
fatSectors          equ BOOT_SECTOR + 36
rootCluster         equ BOOT_SECTOR + 44
drive               equ BOOT_SECTOR + 64
CODE                equ 90
%else
rootEntries         equ BOOT_SECTOR + 17
fewSectors          equ BOOT_SECTOR + 19
fatSectors          equ BOOT_SECTOR + 22
manySectors         equ BOOT_SECTOR + 32
drive               equ BOOT_SECTOR + 36
CODE                equ 62
FAT12_CLUSTERS      equ 4085
%endif

dataStart           equ 0x0800      ; the sector of cluster 2
BUFFER              equ 0x1000      ; two sectors

struc Entry
.name:          resb 11
.attributes:    resb 9
.clusterHigh:   resw 3
.cluster:       resw 1
.size:          resd 1
endstruc
LABEL_OR_FOLDER     equ 0x18

        bits 16
        org BOOT_SECTOR

        jmp short start
        nop
        times CODE - ($ - $$) db 0

start:  SET_UP
%ifdef VARIANT
        times VARIANT nop
%endif
        movzx eax, byte [fatCount]
%ifdef FAT32
        mul dword [fatSectors]
        call addReserved
        mov [dataStart], eax
        mov ebp, [rootCluster]
.cluster:
        call locateCluster
.sector:
        call searchSector
        loop .sector
        call nextCluster
        jb .cluster
%else
        movzx ecx, word [fatSectors]
        mul ecx
        call addReserved
        push eax
        mov cx, [bytesPerSector]
        shr cx, 5
        mov ax, [rootEntries]
        dec ax
        div cx
        inc ax
        movzx ecx, ax               ; the sectors of the root folder
        pop eax
        lea ebp, [eax + ecx]
        mov [dataStart], ebp
.sector:
        call searchSector
        loop .sector
%endif
        jmp missing

; Looks for the loader in the folder's sector EAX, and returns only if it isn't there.
searchSector:
        mov bx, BUFFER >> 4
        call readSector
        shl bx, 4
        mov di, BUFFER
.entry: cmp byte [di], 0
        je missing
        test byte [di + Entry.attributes], LABEL_OR_FOLDER
        jnz .next
        pusha
        mov si, name
        mov cx, 11
        repe cmpsb
        popa
        je load
.next:  add di, Entry_size
        cmp di, bx
        jb .entry
        ret

load:
%ifdef FAT32
        push word [di + Entry.clusterHigh]
        push word [di + Entry.cluster]
        pop ebp
%else
        movzx ebp, word [di + Entry.cluster]
%endif
        mov bx, LOADER_SEGMENT
.cluster:
        call locateCluster
.sector:
        call readSector
        loop .sector
        call nextCluster
        jb .cluster
        START_LOADER

; From the cluster EBP to its first sector EAX and their count CX.
locateCluster:
        movzx ecx, byte [sectorsPerCluster]
        lea eax, [ebp - 2]
        mul ecx
        add eax, [dataStart]
        ret

; From the cluster EBP to the next. "Below" if there is one.
nextCluster:
%ifdef FAT32
        imul eax, ebp, 4
        call readFat
        mov ebp, [si]
        and ebp, 0x0FFFFFFF
        cmp ebp, 0x0FFFFFF7
        ret
%else
        movzx eax, word [fewSectors]
        test ax, ax
        jnz .count
        mov eax, [manySectors]
.count: sub eax, [dataStart]
        movzx ecx, byte [sectorsPerCluster]
        imul ecx, ecx, FAT12_CLUSTERS
        cmp eax, ecx
        lea eax, [ebp + ebp]
        jb .twelveBits
        call readFat
        mov bp, [si]
        cmp bp, 0xFFF7
        ret
.twelveBits:
        add ax, bp
        shr ax, 1
        pushf
        call readFat
        mov bp, [si]
        popf
        jnc .even
        shr bp, 4
.even:  and bp, 0x0FFF
        cmp bp, 0x0FF7
        ret
%endif

; Makes SI point to the FAT's byte EAX.
readFat:
        push bx
        xor edx, edx
        movzx ecx, word [bytesPerSector]
        div ecx
        call addReserved
        mov bx, BUFFER >> 4
        call readSector
%ifndef FAT32
        call readSector             ; an entry of twelve bits may go on there
%endif
        mov si, dx
        add si, BUFFER
        pop bx
        ret

        READ_SECTOR_AND_FAIL

%macro REST 0
addReserved:
        movzx ecx, word [reservedSectors]
        add eax, ecx
        ret

diskErrorText:  db "Disk error"
restartText:    db 13, 10, 0
%endmacro

%ifndef NAME_AT
%define NAME_AT 477
%endif
%if NAME_AT > 460
        REST
%endif

; By this name, filled up as in a folder, others tell which system the volume starts.
        times NAME_AT - 3 - ($ - $$) db 0
missingText:    db "No "
name:           db LOADER
                times 11 - ($ - name) db " "
                db 0

%if NAME_AT <= 460
        REST
%endif

        times 510 - ($ - $$) db 0
        dw 0xAA55
