/*
 * Checks when `resolvePromptId` gives two devices one id and when it gives a repeated prompt a new
 * one. Each device is a `SentPrompts` of its own, so the devices have nothing in common but the
 * folded stream and the content they are given. Equal ids can therefore only come from hashing the
 * same input.
 */
import { expect, test } from 'vitest'
import { createEmptySessionStream } from '#ui/session/transcript/stream/stream-state.ts'
import { fold, prompt } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { SentPrompts } from './sent-prompts.ts'

/**
 * `put` doesn't wait for the table, so a promise that never settles is enough here.
 */
const never = () => new Promise<never>(() => {})
const openDevice = () => new SentPrompts({ get: never, getAll: never, put: never, change: never })
const content = { text: 'Go on', attachments: [], reviewItemIds: [] }

test('two devices send one draft under one id, and a repetition under another', () => {
  const [laptop, phone] = [openDevice(), openDevice()]
  const before = fold([prompt('Hello', { promptId: 'first' })])
  const promptId = laptop.resolvePromptId('s', before, content)
  expect(phone.resolvePromptId('s', before, content)).toBe(promptId)
  expect(phone.resolvePromptId('s', before, { ...content, text: 'Stop' })).not.toBe(promptId)

  // Before the transcript shows it, and after that.
  laptop.put({ ...content, promptId, sessionId: 's', sentAt: 0, state: 'accepted', epoch: null, isRestored: false })
  // This stream still lacks the prompt; the laptop's own list has the id, and that rules it out.
  expect(laptop.resolvePromptId('s', before, content)).not.toBe(promptId)
  expect(phone.resolvePromptId('s', fold([prompt('Go on', { promptId })], before), content)).not.toBe(promptId)
  // A dropped id counts as in the stream, so the phone can't use it again.
  const takenBack = fold([{ type: 'prompt_dropped', promptId, reason: 'removed' }], before)
  expect(phone.resolvePromptId('s', takenBack, content)).not.toBe(promptId)
})

test('a repetition has an id of its own also where the earlier ones are not loaded', () => {
  const queued = (promptId: string) => ({ type: 'prompt_queued', promptId, text: 'Go on' }) as const
  const before = fold([prompt('Hello', { promptId: 'first' })])
  const first = openDevice().resolvePromptId('s', before, content)
  const both = fold([queued(first)], before)
  const second = openDevice().resolvePromptId('s', both, content)

  const loadedLater = { ...createEmptySessionStream(), baseSeq: 9, lastSeq: 9 }
  const asOnePrompt = fold([prompt('Go on\n\nGo on', { promptId: first })], loadedLater)
  expect(openDevice().resolvePromptId('s', asOnePrompt, content)).not.toBe(second)
  // What waits is loaded too, however old it is.
  const firstWaitsStill = { ...loadedLater, queuedPrompts: both.queuedPrompts }
  // No user row is loaded here, so `lastSent` is 0, not above `baseSeq` 9, and no id is derived.
  expect(openDevice().resolvePromptId('s', firstWaitsStill, content)).not.toBe(second)
})
