import { homedir, tmpdir, totalmem } from 'node:os';
import { join, resolve } from 'node:path';
import { runProcess } from '@/system/run-process';
import type { Spawn } from './seatbelt';

/**
 * The same bounds on Linux, from its kernel: a program can give up rights for itself and all that it starts, without being
 * root and without anything installed. Python is there for an analysis anyway, so it asks the kernel, then becomes the
 * program. A program that wants nearly all of the computer's memory is refused it, before everything else stands still.
 */

const CONFINE = `
import ctypes, json, os, resource, struct, sys
box = json.loads(sys.argv[1])
resource.setrlimit(resource.RLIMIT_DATA, (box["memory"], box["memory"]))
call = ctypes.CDLL(None, use_errno=True).syscall
version = call(444, None, 0, 1)
if version > 0:
    inFile = 0x2 | (0x4000 if version > 2 else 0)
    changes = 0x1ff2 | inFile | (0x2000 if version > 1 else 0)
    rules = call(444, ctypes.byref(ctypes.c_uint64(changes)), 8, 0)
    for path in box["writable"]:
        if os.path.exists(path):
            place = os.open(path, os.O_PATH | os.O_CLOEXEC)
            allowed = changes if os.path.isdir(path) else inFile
            call(445, rules, 1, struct.pack("=Qi", allowed, place), 0)
    ctypes.CDLL(None).prctl(38, 1, 0, 0, 0)
    if call(446, rules, 0) != 0:
        print("This system does not confine the analysis.", file=sys.stderr)
os.execvp(sys.argv[2], sys.argv[2:])
`;
const ASK = 'import ctypes; raise SystemExit(ctypes.CDLL(None).syscall(444, None, 0, 1) < 1)';

const DEVICES = ['null', 'zero', 'full', 'tty', 'ptmx', 'pts', 'shm'].map((name) => `/dev/${name}`);
const MEMORY_SHARE = 0.75;

/** `python` is the interpreter that becomes the program. */
export function confine(python: string, args: string[], cwd: string): Spawn {
  const box = {
    memory: Math.floor(totalmem() * MEMORY_SHARE),
    writable: [resolve(cwd), '/tmp', tmpdir(), join(homedir(), '.cache'), ...DEVICES],
  };
  return { command: python, args: ['-I', '-S', '-c', CONFINE, JSON.stringify(box), python, ...args] };
}

const answers = new Map<string, Promise<boolean>>();

/** Whether this kernel does so and this interpreter can ask for it. */
export function canConfine(python: string, env: NodeJS.Dict<string>): Promise<boolean> {
  let answer = answers.get(python);
  if (!answer) {
    answer = runProcess(python, ['-I', '-S', '-c', ASK], { env, timeoutMs: 8_000 }).then(({ ok }) => ok);
    answers.set(python, answer);
    // Python may be installed later.
    void answer.then((can) => can || answers.delete(python));
  }
  return answer;
}
