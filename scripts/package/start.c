/*
 * What players start on Linux: runs the starter beside it. File managers run a program on a double click, but open a
 * script in an editor. It uses no library, so it works on every distribution. After a change, in this folder:
 *
 * gcc -Os -s -static -nostdlib -fno-stack-protector -fno-asynchronous-unwind-tables \
 *     -Wl,--build-id=none,-z,noseparate-code -o start-linux-x64 start.c
 */
#include <linux/limits.h>
#include <sys/syscall.h>

static const char incomplete[] = "This launcher is not complete. Unpack it again; your worlds and settings stay.\n";

static long call(long number, long one, const void *two, const void *three)
{
    long result;
    __asm__ volatile("syscall" : "=a"(result) : "a"(number), "D"(one), "S"(two), "d"(three) : "rcx", "r11", "memory");
    return result;
}

static void append(char *end, const char *text)
{
    while ((*end++ = *text++)) {}
}

/* `start` holds the number of words, the words, a null, the environment and another null. */
__attribute__((used)) void run(char **start)
{
    static char node[PATH_MAX + 32], starter[PATH_MAX + 32];
    char **environment = start + (long)start[0] + 2;
    long length = call(SYS_readlink, (long)"/proc/self/exe", node, (void *)PATH_MAX);
    while (length > 0 && node[length - 1] != '/') length--;
    node[length > 0 ? length : 0] = 0;
    append(starter, node);
    append(node + length, "runtime/node");
    append(starter + length, "starter/start.js");
    /* The number and the program's own name make room for these two. */
    start[0] = node;
    start[1] = starter;
    call(SYS_execve, (long)node, start, environment);
    call(SYS_write, 2, incomplete, (void *)(sizeof incomplete - 1));
    call(SYS_exit, 1, 0, 0);
}

__asm__(".globl _start\n_start: mov %rsp, %rdi\n and $-16, %rsp\n call run");
