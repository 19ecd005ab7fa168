; The program of a master boot record: starts the boot sector of the active partition.
; "MBR Error 1": no partition is active. 2: it can't be read. 3: it has no boot sector.

LOADED  equ 0x7C00              ; where the BIOS puts a boot sector
MOVED   equ 0x0600
TABLE   equ MOVED + 446
TRIES   equ 5
FLOPPY  equ 0

struc Entry
.status:    resb 1
.head:      resb 1
.cylinder:  resw 1              ; with the sector, as the BIOS wants them
.type:      resb 4
.start:     resd 1
.count:     resd 1
endstruc

        bits 16
        org MOVED

        cli
        xor ax, ax
        mov ss, ax
        mov sp, LOADED
        mov ds, ax
        mov es, ax
        sti
        cld
        mov si, LOADED
        mov di, MOVED
        mov cx, 256
        rep movsw
        jmp 0:findActive

findActive:
        mov si, TABLE
.entry: mov al, [si + Entry.type]
        test al, al
        jz .next
        cmp al, 0x05            ; the extended types
        je .next
        cmp al, 0x0F
        je .next
        test byte [si + Entry.status], 0x80
        jnz load
.next:  add si, Entry_size
        cmp si, TABLE + 4 * Entry_size
        jb .entry
        mov al, '1'
        jmp fail

load:   call readBootSector
        mov al, '2'
        jc fail
        mov al, '3'
        cmp word [LOADED + 510], 0xAA55
        jne fail
        mov bp, si              ; boot sectors expect the drive in DL and their entry at DS:SI or DS:BP
        jmp 0:LOADED

; AL: the digit.
fail:   mov [digit], al
        mov si, message
.print: lodsb
        mov ah, 0x0E
        mov bx, 7
        int 0x10
        cmp byte [si], 0
        jne .print
        xor ah, ah
        int 0x16
        mov dl, FLOPPY
        mov si, floppy
        call readBootSector
        jc .giveUp
        jmp 0:LOADED
.giveUp:
        int 0x18                ; the firmware tries its next device

; DL: the drive. SI: the entry. Carry: all tries failed.
readBootSector:
        mov di, TRIES
.try:   pusha
        call readOnce
        popa
        jnc .done
        pusha
        xor ah, ah              ; resets the drive
        int 0x13
        popa
        dec di
        jnz .try
        stc
.done:  ret

readOnce:
        push dx
        mov ah, 0x41            ; does the BIOS take sector numbers?
        mov bx, 0x55AA
        int 0x13
        pop dx
        jc .byGeometry
        cmp bx, 0xAA55
        jne .byGeometry
        test cl, 1
        jz .byGeometry
        mov eax, [si + Entry.start]
        mov [request.sector], eax
        mov si, request
        mov word [si + 2], 1    ; a read that fails changes the count
        mov ah, 0x42
        int 0x13
        ret
.byGeometry:
        mov dh, [si + Entry.head]
        mov cx, [si + Entry.cylinder]
        mov bx, LOADED
        mov ax, 0x0201
        int 0x13
        ret

request:    dw 16, 1, LOADED, 0
.sector:    dq 0
floppy:     db 0, 0, 1, 0       ; an entry for its first sector
            dd 0, 0
message:    db "MBR Error "
digit:      db "0", 13, 10, "Press a key to start from a floppy disk", 13, 10, 0

        times 426 - ($ - $$) db 0
