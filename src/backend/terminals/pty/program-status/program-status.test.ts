import { expect, test, vi } from 'vitest'
import { programStatusLabelKey } from '#common/terminal/program-status.ts'
import { parseProgramStatus } from './parse.ts'
import { programLabel } from './program-label.ts'
import { ProgramStatusRegistry } from './registry.ts'
import { ProgramStatusScanner } from './scan.ts'

// Shows which mistakes cost a field and which cost the status. An unknown field, a `kind` on a
// status that isn't blocked, or a progress of 101 is left out. A bad id, a text that can't be
// decoded or an `app` of 65 bytes, one above its limit, makes the whole result undefined.
test.each([
  {
    body: 'state=working:progress=40:kind=auth:title=VW5pdCB0ZXN0czogYWxs:app=vitest:colour=red',
    expected: { id: '', state: 'working', progress: 40, title: 'Unit tests: all', app: 'vitest' },
  },
  { body: 'id=build-1:state=blocked:kind=auth', expected: { id: 'build-1', state: 'blocked', kind: 'auth' } },
  { body: 'state=blocked:kind=tea:progress=101', expected: { id: '', state: 'blocked' } },
  { body: 'state=done:title=YeKArmI=', expected: { id: '', state: 'done', title: 'ab' } },
  { body: 'state=blocked:msg=V3JpdGUgw6Q/IQ==', expected: { id: '', state: 'blocked', msg: 'Write ä?!' } },
  { body: 'state=blocked:msg=a%20b', expected: undefined },
  { body: 'title=no state', expected: undefined },
  { body: 'state=sleeping', expected: undefined },
  { body: 'state=done:id', expected: undefined },
  { body: 'state=done:id=a b', expected: undefined },
  { body: 'state=done:title=G1sySg==', expected: undefined },
  { body: 'state=done:title=%', expected: undefined },
  { body: `state=done:app=${'x'.repeat(65)}`, expected: undefined },
])('$body is read as $expected.state', ({ body, expected }) => {
  expect(parseProgramStatus(body)).toEqual(expected)
})

test('a status names its message', () => {
  const keys = [{ state: 'done' }, { state: 'blocked', kind: 'auth' }, { state: 'blocked' }] as const
  expect(keys.map(programStatusLabelKey)).toEqual([
    'programStatus.state.done',
    'programStatus.state.blockedAuth',
    'programStatus.state.blocked',
  ])
})

test('statuses are found wherever the output is cut, and broken sequences hold nothing back', () => {
  // Holds five sequences, of which three count. The colour change is no status, and `\x18` cancels
  // the unfinished one before the prompt mark.
  const output = `a\x1b]7501;state=working\x07b\x1b[31m\x1b]9;4;1;50\x1b\\\x1b]7501;state=\x18\x1b]133;A\x07`
  for (let cut = 0; cut < output.length; cut++) {
    // A scanner keeps an unfinished sequence between calls, so each cut needs a new one.
    const scanner = new ProgramStatusScanner()
    expect([...scanner.scan(output.slice(0, cut)), ...scanner.scan(output.slice(cut))]).toEqual([
      { kind: 'status', status: { id: '', state: 'working' } },
      { kind: 'status', status: { id: 'progress', state: 'working', progress: 50 } },
      { kind: 'prompt' },
    ])
  }
  const scanner = new ProgramStatusScanner()
  // The overlong sequence is dropped, but the escape character at its end must be kept, because it
  // begins the sequence that the next call completes.
  expect(scanner.scan(`\x1b]7501;${'x'.repeat(9000)}\x1b`)).toEqual([])
  expect(scanner.scan(']7501;state=done\x07')).toHaveLength(1)
})

test('the most urgent status leads, and a program that is gone no longer works', () => {
  const changed = vi.fn<(id: string, summary: unknown) => void>()
  const registry = new ProgramStatusRegistry({ onChanged: changed })
  const sync = vi.fn<(active: boolean, restart: boolean) => void>()
  // Replaced as soon as the registry starts the detection, so that the test can report the shell's
  // return itself.
  let shellReturned = () => {}
  registry.detectPromptReturn('t', (onShellReturned) => {
    shellReturned = onShellReturned
    return { sync, stop: () => {} }
  })
  const say = (body: string) => registry.scan('t', `\x1b]7501;${body}\x07`)
  say('id=a:state=blocked:kind=question')
  say('id=b:state=done')
  say('id=c:state=working')
  say('id=d:state=blocked')
  // Takes back the newest blocked status, which leaves `a` to lead although `b` and `c` were
  // reported after it.
  say('state=clear:id=d')
  expect(changed).toHaveBeenLastCalledWith('t', registry.summary('t'))
  expect(registry.summary('t').headline).toMatchObject({ id: 'a', kind: 'question' })
  expect(sync).toHaveBeenLastCalledWith(true, true)
  // Taken before the shell returns, so it still holds `a`, which the restore below brings back.
  const stored = registry.storedForm('t')

  const returned = vi.fn<() => void>()
  registry.onPromptReturned('t', returned)
  shellReturned()
  expect(returned).toHaveBeenCalledOnce()
  // The return removes the blocked `a` and the working `c`. The finished `b` stays, because its
  // result still holds.
  expect(registry.records('t')).toMatchObject([{ id: 'b', state: 'done' }])
  expect(changed).toHaveBeenLastCalledWith('t', { headline: expect.objectContaining({ id: 'b' }) as unknown })

  registry.restore('u', stored)
  expect(registry.summary('u').headline).toMatchObject({ id: 'a' })
  // Valid JSON of the wrong shape doesn't throw, and it leaves nothing of what was restored
  // before.
  registry.restore('u', '{"not":"records"}')
  expect(registry.summary('u')).toEqual({})
})

test.each([
  [['/usr/bin/vim', 'notes.md'], 'vim'],
  [['git', 'status'], 'git status'],
  [['npm', 'run', 'dev:web'], 'npm run dev:web'],
  [['-bash'], 'bash'],
  [['bash', '-lc', "pnpm exec 'vitest' --watch"], 'pnpm exec vitest'],
  [['sh', '-c'], 'sh'],
  [['sh', './deploy.sh', 'staging'], 'deploy.sh staging'],
  [['node', '--import', 'x', '/opt/some-cli.js', 'serve'], 'some serve'],
  [['node', '-e', 'code'], 'node'],
  [['python3', '-m', 'http.server', '80'], 'http.server'],
  [['bun', 'run', 'dev'], 'bun run dev'],
  [[], ''],
])('%j is called "%s"', (args, label) => {
  expect(programLabel(args)).toBe(label)
})
