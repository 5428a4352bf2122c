/*
 * Looks up an agent's error code in a fixed table of message keys and has the translator fill in
 * the name. A code that the table lacks gives null, so the caller must handle that case.
 */
import type { MessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'

const sentences = {
  process_gone: 'agent.error.processGone',
  binary_missing: 'agent.error.binaryMissing',
  spawn_failed: 'agent.error.spawnFailed',
  worktree_missing: 'agent.error.worktreeMissing',
  auth_failed: 'agent.error.authFailed',
  resume_not_found: 'agent.error.resumeNotFound',
  conversation_store_unrecorded: 'agent.error.conversationStoreUnrecorded',
  account_unknown: 'agent.error.accountUnknown',
  resume_unavailable: 'agent.error.resumeUnavailable',
  incompatible_runtime: 'agent.error.incompatibleRuntime',
  previous_process_running: 'agent.error.previousProcessRunning',
  orbiter_identity_unknown: 'agent.error.orbiterIdentityUnknown',
  terminal_stop_unconfirmed: 'session.card.sentence.ended',
  session_link_lost: 'agent.error.sessionLinkLost',
  orbiter_start_failed: 'agent.error.orbiterStartFailed',
  exited_unexpectedly: 'agent.error.exitedUnexpectedly',
  program_error: 'agent.error.programError',
  rate_limited: 'agent.error.rateLimited',
  quota_exhausted: 'agent.error.quotaExhausted',
  overloaded: 'agent.error.overloaded',
  server_error: 'agent.error.serverError',
} as const satisfies Record<string, MessageKey>

/** The sentence for an agent's error code; null for a code without one. */
export function agentErrorText(t: Translator, code: string, name: string): string | null {
  // `Object.hasOwn` keeps inherited names out: with `in`, a code such as "toString" would pass and
  // hand a function to the translator. The cast holds only because this check comes first.
  return Object.hasOwn(sentences, code) ? t(sentences[code as keyof typeof sentences], { name }) : null
}
