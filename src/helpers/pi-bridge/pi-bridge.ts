/**
 * Speaks the Agent Client Protocol for Pi: the public bridge, which ends with its program. Alone it would live on, never
 * end the turn, and answer every later prompt with nothing. Orvane takes up the conversation of an agent that is gone.
 */
import { ChildProcess } from 'node:child_process'
import { subscribe } from 'node:diagnostics_channel'
import { recordOf } from '#common/json/read.ts'

subscribe('child_process', (message) => {
  const child = recordOf(message)?.process
  if (!(child instanceof ChildProcess)) return
  child.once('exit', () => {
    // The bridge itself ends one to start another.
    if (child.spawnargs.includes('rpc') && !child.killed) process.exit(1)
  })
})

// @ts-expect-error -- a program without types
await import('pi-acp')
