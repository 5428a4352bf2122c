/*
 * Checks two pure rules of the composer with small hand-made states: which queued prompts are
 * listed as waiting, and what stays of a draft once its prompt has gone.
 */
import { expect, test } from 'vitest'
import { fold } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { listWaiting, withoutSent } from './send-rules.ts'

test('a prompt of another session shows among those that wait once it holds up the queue', () => {
  const origin = { kind: 'session', sessionId: 'other', via: 'session_send' } as const
  const queued = fold([
    { type: 'prompt_queued', promptId: 'theirs', text: 'Look at the hinges', origin },
    { type: 'prompt_queued', promptId: 'own', text: 'Go on' },
  ])
  const shown = ({ queuedPrompts }: typeof queued) => listWaiting(queuedPrompts).map(({ promptId }) => promptId)
  expect(shown(queued)).toEqual(['own'])
  const held = fold([{ type: 'prompts_held', promptIds: ['theirs'], detail: { message: 'No agent' } }], queued)
  expect(shown(held)).toEqual(['theirs', 'own'])
})

test.each([
  { now: ' Look here', left: 'here' },
  { now: 'Looking', left: 'Looking' },
  { now: 'Stop', left: 'Stop' },
])('of “$now”, “$left” is left once “Look” was sent', ({ now, left }) => {
  // "Looking" begins with the sent letters but goes on within the word, so nothing counts as
  // written behind "Look" and the whole draft stays.
  expect(withoutSent({ text: now, attachments: [] }, 'Look', []).text).toBe(left)
})
