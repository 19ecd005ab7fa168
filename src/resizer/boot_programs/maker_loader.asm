; The boot sector of the maker's own loader, which lies in an image file. It loads the sectors of the loader's stage to
; 1000:0000 and jumps there, with the drive in DL and the patched fields at DS:SI.

LOADED  equ 0x7C00
LIST    equ 0x0600              ; the sectors of the stage, 0 behind the last
STAGE   equ 0x1000              ; a segment
SECTOR  equ 512

        bits 16
        org LOADED

        jmp near start          ; the fields are found by how far it goes

        times 115 - ($ - $$) db 0
fields: times 72 db 0           ; further copies
descriptor:
        db "PATC"
stages: db "H FI"
        db "ELDS"               ; heads and sectors per track

        times 0xCD - ($ - $$) db 0
start:  cli
        xor ax, ax
        mov ss, ax
        mov sp, LOADED
        mov ds, ax
        mov es, ax
        sti
        cld
        mov eax, [stages]
        mov word [packet.segment], LIST / 16
        call read
        mov word [packet.segment], STAGE
        mov si, LIST
.next:  lodsd
        test eax, eax
        jz .whole
        call read
        add word [packet.segment], SECTOR / 16
        cmp si, LIST + SECTOR
        jb .next
.whole: mov si, fields
        jmp STAGE:0

; EAX: the sector.
read:   pusha
        mov [packet.sector], eax
        mov word [packet.count], 1      ; a read that fails changes it
        mov si, packet
        mov ah, 0x42
        int 0x13
        popa
        jc fail
        ret

fail:   mov si, message
.print: lodsb
        test al, al
        jz .wait
        mov ah, 0x0E
        mov bx, 7
        int 0x10
        jmp .print
.wait:  xor ah, ah
        int 0x16
        int 0x19                ; starts the computer anew

packet: dw 16
.count: dw 1
        dw 0
.segment:
        dw 0
.sector:
        dq 0
message: db "Non-system disk, press any key...", 13, 10, 0
        db "TRELLICKDAT"

        times 510 - ($ - $$) db 0
        dw 0xAA55
