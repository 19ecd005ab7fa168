; A stand-in for BOOTMGR of SIZE bytes. Each 256 behind the first begin with their number.
        bits 16

        jmp near entry
entry:  mov ax, cs
        cmp ax, 0x2000
        jne wrong
        cmp dl, 0x80
        jne wrong
        mov cx, 1
check:  cmp cx, SIZE / 256
        je whole
        add ax, 16
        mov ds, ax
        cmp [0], cx
        jne wrong
        inc cx
        jmp check

whole:  xor ax, ax
        mov ds, ax
        mov ebx, [0x7C00 + 28]
        mov si, started
        call print
        mov cx, 8
.digit: rol ebx, 4
        mov al, bl
        and al, 15
        cmp al, 10
        sbb al, 0x69
        das
        out dx, al
        loop .digit
        jmp stop
wrong:  mov si, damaged
        call print
stop:   mov al, 10
        out dx, al
        cli
        hlt

print:  mov dx, 0x3F8
        cs lodsb
        out dx, al
        cmp byte [cs:si], 0
        jne print
        ret

started: db "BOOTMGR started from sector ", 0
damaged: db "BOOTMGR is damaged", 0

        times 256 - ($ - $$) db 0
%assign piece 1
%rep SIZE / 256 - 1
        dw piece
        times 254 db 0xCC
%assign piece piece + 1
%endrep
