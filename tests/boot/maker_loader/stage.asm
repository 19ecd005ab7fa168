; The smallest loader: finds GREETING.TXT through the maps of its area and says what the file holds.
; The boot sector has loaded it, and gives the drive in DL and its fields at DS:SI.

DESCRIPTOR equ 0x2000           ; segments
INDEX      equ 0x3000
MAP        equ 0x4000
DATA       equ 0x5000

        bits 16
        org 0

        mov eax, [si + 72]      ; the sector of the area descriptor
        push cs
        pop ds
        mov [drive], dl
        mov cx, 8
.tick:  hlt                     ; the BIOS says its last words at the next ticks of the clock
        loop .tick
        mov bx, DESCRIPTOR
        mov cx, 1
        call readSectors
        mov es, bx
        movzx ecx, word [es:20]
        mov [perBlock], ecx
        shl ecx, 7              ; 128 numbers in a sector of a map
        mov [entries], ecx
        mov ebx, [es:16]
        call readLogical

        mov ax, DATA
        mov es, ax
        xor di, di
.entry: cmp byte [es:di], 0
        je missing
        mov si, wanted
        push di
        mov cx, 11
        repe cmpsb
        pop di
        je found
        add di, 32
        jmp .entry

found:  mov ebp, [es:di + 28]
        mov bx, [es:di + 20]
        shl ebx, 16
        mov bx, [es:di + 26]
        sub ebx, 2
.block: test ebp, ebp
        jz stop
        call readLogical
        mov ecx, [perBlock]
        shl ecx, 9
        cmp ecx, ebp
        jbe .whole
        mov ecx, ebp
.whole: sub ebp, ecx
        xor di, di
.byte:  mov al, [es:di]
        call say
        inc di
        dec ecx
        jnz .byte
        inc ebx
        jmp .block

missing:
        mov si, noFile
.print: lodsb
        call say
        test al, al
        jnz .print
stop:   cli
        hlt

; AL, over the serial line once that has sent the byte before.
say:    push ax
        mov dx, 0x3FD
.wait:  in al, dx
        test al, 0x20
        jz .wait
        pop ax
        mov dx, 0x3F8
        out dx, al
        ret

; EBX: a logical block, which comes to DATA.
readLogical:
        pushad
        push es
        mov eax, ebx
        xor edx, edx
        div dword [entries]
        push edx
        xor edx, edx
        div dword [entries]
        push edx
        mov bx, DESCRIPTOR
        mov es, bx
        mov eax, [es:eax * 4 + 24]
        mov bx, INDEX
        call readBlock
        pop edx
        mov es, bx
        mov eax, [es:edx * 4]
        mov bx, MAP
        call readBlock
        pop edx
        mov es, bx
        mov eax, [es:edx * 4]
        mov bx, DATA
        call readBlock
        pop es
        popad
        ret

; EAX: its number. BX: the segment.
readBlock:
        push es
        mul dword [perBlock]
        mov cx, DESCRIPTOR
        mov es, cx
        add eax, [es:4]
        pop es
        mov cx, [perBlock]
readSectors:
        mov [packet.sector], eax
        mov [packet.count], cx
        mov [packet.segment], bx
        pushad
        mov si, packet
        mov dl, [drive]
        mov ah, 0x42
        int 0x13
        popad
        jc missing
        ret

packet: dw 16
.count: dw 0
        dw 0
.segment:
        dw 0
.sector:
        dq 0
perBlock: dd 0
entries:  dd 0
drive:    db 0
wanted:   db "GREETINGTXT"
noFile:   db "The greeting is missing", 10, 0
        align 512, db 0
        times 512 db 0x90       ; so that the stage has more than one sector
