import { expect, test } from 'vitest'
import { fold, prompt } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { SentPrompts } from './sent-prompts.ts'

test('two devices send one draft under one id, and a repetition under another', () => {
  const openDevice = () => new SentPrompts({ get: never, getAll: never, put: never, change: never })
  const [laptop, phone] = [openDevice(), openDevice()]
  const content = { text: 'Go on', attachments: [], reviewItemIds: [] }
  const before = fold([prompt('Hello', { promptId: 'first' })])
  const promptId = laptop.resolvePromptId('s', before, content)
  expect(phone.resolvePromptId('s', before, content)).toBe(promptId)
  expect(phone.resolvePromptId('s', before, { ...content, text: 'Stop' })).not.toBe(promptId)

  // Before the transcript shows it, and after that.
  laptop.put({ ...content, promptId, sessionId: 's', sentAt: 0, state: 'accepted', epoch: null, isRestored: false })
  expect(laptop.resolvePromptId('s', before, content)).not.toBe(promptId)
  expect(phone.resolvePromptId('s', fold([prompt('Go on', { promptId })], before), content)).not.toBe(promptId)
  const takenBack = fold([{ type: 'prompt_dropped', promptId, reason: 'removed' }], before)
  expect(phone.resolvePromptId('s', takenBack, content)).not.toBe(promptId)
})

const never = () => new Promise<never>(() => {})
