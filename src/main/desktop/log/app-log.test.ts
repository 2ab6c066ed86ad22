/*
 * Runs the log on real files in a temporary directory and reads back what it wrote. `openLog`
 * gives each test its own directory and a clock that shows prepared times, so that lines, sizes
 * and headers can be compared exactly. Failed writes are provoked by a plain file that stands
 * where the log's directory belongs.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { DesktopAppLog, type LogProfile } from './app-log.ts'

const MIB = 1024 * 1024

function openLog(profile: LogProfile = 'prod') {
  const home = mkdtempSync(join(tmpdir(), 'quorl-log-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const root = join(home, 'app-logs')
  const info = () => ({ version: '1.2', commit: undefined })
  const times: number[] = []
  // Prepared times are used up one by one, by traced lines and by export headers alike; after them
  // the clock shows 0.
  const log = new DesktopAppLog(root, profile, info, () => times.shift() ?? 0)
  const pathOf = (name: string) => join(root, profile, name)
  return {
    home,
    root,
    log,
    pathOf,
    /** What its clock shows next. */
    atTimes: (...next: number[]) => void times.push(...next),
    /** The values of `n` in a file, or the lines that have none. */
    read: (path: string) =>
      readFileSync(path, 'utf8')
        .trimEnd()
        .split('\n')
        .map((line) => JSON.parse(line).n ?? line),
    write(name: string, text: string) {
      mkdirSync(join(root, profile), { recursive: true })
      writeFileSync(pathOf(name), text)
    },
  }
}

it('writes a line for its owner alone, without what is secret', async () => {
  const { atTimes, log, pathOf } = openLog()
  atTimes(5)
  // The field `ev` must lose against the name of the event, and a secret inside an address is
  // masked without touching the rest of it.
  log.trace('net.call', { password: 1, n: null, note: 'at ?token=abc&page=2', ev: 'mine' })
  // A detail event, which `prod` does not keep: the directory below holds only the key file.
  log.trace('log', { n: 'detail' })
  await log.flush()

  const path = pathOf('app-key-0.jsonl')
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    password: '***',
    n: null,
    note: 'at ?token=***&page=2',
    t: 5,
    ev: 'net.call',
  })
  // The mask drops the bits for the type of file and leaves the permissions.
  expect([statSync(path).mode, statSync(pathOf('')).mode].map((mode) => mode & 0o777)).toEqual([
    0o600, 0o700,
  ])
  expect(readdirSync(pathOf(''))).toEqual(['app-key-0.jsonl'])
})

it('moves to the next file before one grows too large, and lets the oldest go', async () => {
  const { log, pathOf, read, write } = openLog()
  // The fixed characters of this line come to 15 bytes, so the file ends 10 bytes short of 2 MiB.
  // The next line, `{"n":1,"t":0,"ev":"a"}` with its line break, takes 23 and no longer fits.
  const filled = `{"n":0,"f":"${'x'.repeat(2 * MIB - 10 - 15)}"}\n`
  write('app-key-0.jsonl', filled)
  write('app-key-1.jsonl', '{"n":-1}\n')
  write('app-key-2.jsonl', '{"n":-2}\n')
  log.trace('a', { n: 1 })
  log.trace('a', { n: 2 })
  await log.flush()

  // Each file has moved up by one number. What was in file 2 is gone, and both new lines share the
  // fresh file 0.
  expect([0, 1, 2].map((number) => read(pathOf(`app-key-${number}.jsonl`)))).toEqual([
    [1, 2],
    [0],
    [-1],
  ])
})

it.each([
  ['behind a whole line', '{"n":1}\n{"n":', [1, 2]],
  ['alone', '{"n":', [2]],
])('cuts off half a line that a crash left %s', async (_, left, lines) => {
  // The remains of `{"n":` must go before anything is appended, or the new line would be glued to
  // them and neither could be parsed.
  const { log, pathOf, read, write } = openLog()
  write('app-key-0.jsonl', left)
  log.trace('a', { n: 2 })
  await log.flush()
  expect(read(pathOf('app-key-0.jsonl'))).toEqual(lines)
})

it('flushes by itself after two seconds, and at once when much is waiting', async () => {
  // Only these two are faked; the file system and the rest of the clock stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { log, pathOf, read } = openLog('test')
  const written = (lines: number) =>
    vi.waitFor(() => expect(read(pathOf('app-detail-0.jsonl'))).toHaveLength(lines))

  log.trace('log', { n: 1 })
  vi.advanceTimersByTime(1999)
  // Two levels up is the temporary directory. It is still empty, since the log creates its own
  // directory only with the first write.
  expect(readdirSync(join(pathOf(''), '../..'))).toEqual([])
  vi.advanceTimersByTime(1)
  await written(1)
  await log.flush()
  // Forty lines of more than 2,000 bytes pass the 64 KiB at which the log no longer waits for its
  // two seconds. Together with the first line that makes 41.
  for (let n = 0; n < 40; n++) log.trace('log', { n, filler: 'x'.repeat(2000) })
  vi.advanceTimersByTime(0)
  await written(41)
})

it('goes on after all was forgotten, also what still waited', async () => {
  const { home, log, pathOf, read, write } = openLog('test')
  write('app-key-2.jsonl', '{"n":-1}\n')
  log.trace('log', { n: 1 })
  await log.flush()
  // This line is still in memory when all is cleared. The flush after it must neither write it nor
  // create the directory again.
  log.trace('a', { n: 2 })
  await log.clear()
  await log.flush()
  expect(readdirSync(home)).toEqual([])

  log.trace('a', { n: 3 })
  await log.flush()
  expect(readdirSync(pathOf(''))).toEqual(['app-key-0.jsonl'])
  expect(read(pathOf('app-key-0.jsonl'))).toEqual([3])
})

it('exports every complete line, the oldest first, behind a header', async () => {
  const { atTimes, home, log, read, write } = openLog('test')
  const destination = join(home, 'export.jsonl')
  write('app-key-2.jsonl', '{"n":1,"t":10}\n')
  write('app-key-0.jsonl', '{"n":2,"t":20}\n{"n":3,"t":30}\n')
  // The traced line takes 40 and the header 50. With its 24 bytes, the line brings file 0 from 30
  // to the 54 that the header states.
  atTimes(40, 50)
  log.trace('a', { n: 4 })
  await log.exportTo(destination)

  const [header, ...lines] = read(destination)
  expect(lines).toEqual([1, 2, 3, 4])
  expect(JSON.parse(header)).toEqual({
    t: 50,
    ev: 'export.header',
    version: '1.2',
    profile: 'test',
    files: [
      { kind: 'key', n: 2, bytes: 15, first: 10, last: 10 },
      { kind: 'key', n: 0, bytes: 54, first: 20, last: 40 },
    ],
    missing: [{ kind: 'detail', reason: 'no-complete-lines' }],
    writer: { writeErrors: 0 },
    dropped: { key: 0, detail: 0 },
  })
  expect(readdirSync(home).sort()).toEqual(['app-logs', 'export.jsonl'])
})

it('says why it cannot export, and leaves nothing behind', async () => {
  const { home, root, log } = openLog()
  const destination = join(home, 'export.jsonl')
  await expect(log.exportTo(join(root, 'x', 'y.jsonl'))).rejects.toThrow('请选择日志目录以外的位置')
  await expect(log.exportTo(destination)).rejects.toThrow('没有可导出的完整日志')

  // A file in place of the directory makes each write fail with a code of the system. The export
  // has to stop there, before it creates anything at its destination.
  writeFileSync(root, 'in the way')
  log.trace('a')
  await expect(log.exportTo(destination)).rejects.toThrow(/^日志写入失败 \(E[A-Z]+\)$/)
  expect(readdirSync(home)).toEqual(['app-logs'])
})

it('counts what it had to drop: the oldest of too many lines, and those of a failed write', async () => {
  const { home, root, log, read } = openLog()
  writeFileSync(root, 'in the way')
  // The buffer holds 2,000 lines, so the first is pushed out by the last. The other 2,000 are lost
  // in the one failed write, which makes 2,001 dropped lines but a single write error.
  for (let n = 0; n < 2001; n++) log.trace('a', { n })
  await log.flush()
  rmSync(root)
  log.trace('a', { n: 'after' })
  const destination = join(home, 'export.jsonl')
  await log.exportTo(destination)

  const [header, ...lines] = read(destination)
  expect(lines).toEqual(['after'])
  expect(JSON.parse(header)).toMatchObject({
    dropped: { key: 2001, detail: 0 },
    writer: { writeErrors: 1, lastError: expect.stringMatching(/^E/) },
    missing: [{ kind: 'detail', reason: 'disabled-by-profile' }],
  })
})
