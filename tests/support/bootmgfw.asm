; A stand-in for bootmgfw.efi: says on the serial line that it was started.
        bits 64
        global start
        section .text

start:  lea rsi, [rel started]
        mov dx, 0x3F8
.next:  lodsb
        out dx, al
        cmp byte [rsi], 0
        jne .next
        cli
        hlt

started: db "bootmgfw.efi started", 10, 0
