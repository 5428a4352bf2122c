/*
 * Loads the plugin in a Node process of its own with a simulated client, and checks the lines
 * which that prints. Standard output carries both the plugin's questions and the replies the
 * client gets, and standard input carries the answers. The argument given to the process decides
 * whether the plugin asks at all.
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { entryFile } from '#backend/foundation/entries.ts'

/** Stands in for OpenCode: it loads the plugin, tells it of two requests, and prints which reply it gets. */
const program = `
import { Orvane } from ${JSON.stringify(pathToFileURL(entryFile('opencode-plugin')).href)}
const parents = { grandchild: 'child', child: 'root' }
const client = {
  session: { get: async ({ path }) => ({ data: { parentID: parents[path.id] } }) },
  postSessionIdPermissionsPermissionId: async (reply) => console.log(JSON.stringify({ reply })),
}
process.stdin.resume()
const { event } = await Orvane({ client })
for (const sessionID of ['root', 'grandchild']) {
  const metadata = { filepath: '/p/a.txt' }
  event?.({ event: { type: 'permission.asked', properties: { id: 'of ' + sessionID, sessionID, permission: 'edit', patterns: [], metadata } } })
}
`

function load(...args: string[]) {
  const child = spawn(process.execPath, ['--input-type=module', '--eval', program, ...args])
  // The program keeps its input open and so wouldn't end by itself when a test is over.
  onTestFinished(() => void child.kill('SIGKILL'))
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]()
  return {
    child,
    // Gives undefined once the output has ended, and fails on a line that isn't JSON.
    next: async () => {
      const { value } = await lines.next()
      return value === undefined ? undefined : (JSON.parse(value as string) as { id: string })
    },
  }
}

test.each([
  { name: 'allowed', result: { outcome: { outcome: 'selected', optionId: 'once' } }, response: 'once' },
  { name: 'cancelled', result: { outcome: { outcome: 'cancelled' } }, response: 'reject' },
])('what a sub-agent asks for is asked in the name of the chat, and answered when it is $name', async (given) => {
  const { child, next } = load('acp')
  // The request of the root session prints nothing before this: the reply below names the
  // grandchild. Its session is given as root, found by way of child.
  const asked = await next()
  expect(asked).toMatchObject({
    method: 'session/request_permission',
    params: { sessionId: 'root', toolCall: { kind: 'edit', title: '/p/a.txt' } },
  })
  const answer = `${JSON.stringify({ jsonrpc: '2.0', id: asked!.id, result: given.result })}\n`
  // A message that is no answer comes first, and the answer is cut after 30 characters, so the
  // plugin has to skip the one and join the pieces of the other.
  child.stdin.write(`{"method":"other"}\n${answer.slice(0, 30)}`)
  child.stdin.write(answer.slice(30))
  expect(await next()).toEqual({
    reply: { path: { id: 'grandchild', permissionID: 'of grandchild' }, body: { response: given.response } },
  })
})

test('an OpenCode that speaks to nobody is left alone', async () => {
  const { child, next } = load('run')
  // Without this the resumed input would keep the process running, and its output would never end.
  child.stdin.end()
  expect(await next()).toBeUndefined()
})
