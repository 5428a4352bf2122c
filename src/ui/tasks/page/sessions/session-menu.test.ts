/*
 * Checks for three kinds of session whether the menu offers a new name. Only the chat that isn't
 * external gets the entry; a terminal session and an external one don't, although the external one
 * has the same strategy as the chat.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { sessionMenuSections, type SessionMenuCallbacks } from './session-menu.ts'

test.each<{ name: string; session: Partial<SessionRecord>; isOffered: boolean }>([
  { name: 'a chat', session: { strategy: 'acp' }, isOffered: true },
  { name: 'an agent in its terminal', session: { strategy: 'terminal' }, isOffered: false },
  { name: 'a conversation of another program', session: { strategy: 'acp', external: true }, isOffered: false },
])('a new name is offered only where it is taken: $name', ({ session, isOffered }) => {
  // Empty callbacks are enough, because the test reads only the ids of the entries and never runs
  // one.
  const sections = sessionMenuSections(t, session as SessionRecord, {} as SessionMenuCallbacks)
  const ids = sections.flatMap(({ items }) => items.map(({ id }) => id))
  expect(ids.includes('rename-session')).toBe(isOffered)
})
