; The program of the loader's master boot record: starts the sector that its note names.
MOVED   equ 0x0600

        bits 16
        org MOVED

        cli
        xor ax, ax
        mov ss, ax
        mov sp, 0x7C00
        mov ds, ax
        mov es, ax
        sti
        cld
        mov si, 0x7C00
        mov di, MOVED
        mov cx, 256
        rep movsw
        jmp 0:.moved
.moved: mov eax, [MOVED + 426]
        mov [packet.sector], eax
        mov dl, [MOVED + 434]
        mov si, packet
        mov ah, 0x42
        int 0x13
        jc .stop
        jmp 0:0x7C00
.stop:  cli
        hlt

packet: dw 16, 1, 0, 0x7C0
.sector:
        dq 0
