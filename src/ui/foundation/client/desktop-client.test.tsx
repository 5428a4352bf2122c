/*
 * Two calls that never settle are aborted through their signal, which must reject them with its
 * reason and let a third call be answered.
 */
import { expect, test } from 'vitest'
import { withAbortSignal } from './abort-signal.ts'
import { createDesktopClient } from './desktop-client.ts'

test('a call that is given up ends, and leaves its place in the lane to others', async () => {
  const invoked: string[] = []
  const { agent, git } = createDesktopClient({
    invoke(channel) {
      invoked.push(channel)
      return channel === 'git.status' ? Promise.resolve('clean') : new Promise(() => {})
    },
    send: () => {},
    on: () => () => {},
  })
  const owner = new AbortController()
  const waiting = ['one', 'two'].map((id) => withAbortSignal(agent, owner).waitAdapterAuthentication('a', id))
  // Both must have reached the link before the third call is made, or they would not yet hold
  // their places.
  await expect.poll(() => invoked).toHaveLength(2)
  const status = git.status('/repository')
  owner.abort(new Error('given up'))
  for (const call of waiting) await expect(call).rejects.toThrow('given up')
  expect(await status).toBe('clean')
})
