/*
 * Checks, row by row, which kind `resolvePanelChat` gives for a set of facts about the panel's
 * chat. Each row changes a few facts of one shared base, and the unchanged base itself comes out
 * as 'gone'.
 */
import { expect, test } from 'vitest'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { resolvePanelChat, type PanelChatFacts } from './resolve-panel-chat.ts'

const chat = { sessionId: 'a' } as ArchivedSession
const missing: PanelChatFacts = {
  chatId: 'a',
  live: undefined,
  isRosterLoaded: true,
  archived: undefined,
  archivedRead: 'settled',
  lookup: 'answered',
  held: undefined,
  restoredChatId: null,
}

// A live session counts even before the roster is loaded, whereas an archived one has to wait for
// it.
test.each<[string, Partial<PanelChatFacts>]>([
  ['none', { chatId: null }],
  ['live', { live: { id: 'a' } as SessionRecord, isRosterLoaded: false }],
  ['looking', { isRosterLoaded: false, archived: chat }],
  ['archived', { archived: chat }],
  ['archived', { restoredChatId: 'a', held: chat }],
  ['looking', { restoredChatId: 'a' }],
  ['unknown', { archivedRead: 'failed' }],
  ['unknown', { lookup: 'failed' }],
  ['gone', {}],
  ['looking', { lookup: 'pending' }],
])('the chat is %s with %o', (kind, facts) => expect(resolvePanelChat({ ...missing, ...facts }).kind).toBe(kind))
