import { expect, test } from 'vitest'
import { createTestInstallation } from '../orbiter-host/test-installation.ts'
import { createTestTerminal } from './test-terminal.ts'

test('a shell goes on while nobody is connected, and is taken up where it is', async () => {
  await using rig = createTestInstallation()
  const { terminal, prints } = createTestTerminal(rig, { shell: 'sh' })
  await terminal.start()
  terminal.write('A=$((6 * 7)); echo "<$A>"\n')
  await prints('<42>')
  await terminal.requestClose('detach')
  const { id } = terminal
  const next = createTestTerminal(rig, { shell: 'sh', id, attachExisting: true })
  await next.terminal.start()
  await next.prints('<42>')
  next.terminal.write('echo "[$A]"; exit 3\n')
  await next.prints('[42]')
  await next.tells('exit 3 null')
  expect(next.seen.events).toEqual([])
})
