/*
 * Hand-written shape checks for untyped request values, with the step that turns a refusal into an
 * error. The tests in a check run in order and the first failure picks the message, so later tests
 * can rely on what earlier ones proved. A check returns its reason instead of throwing; handing
 * that to requireValid raises the error. The import and conversation checks share the identifier
 * rule in isId.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { isListOf } from '#common/json/checks.ts'

// Each check answers why a request can't be served, or null.

export function validateFileSearchRequest(body: unknown): string | null {
  if (!isRecord(body)) return 'request body must be a JSON object'
  if (!textOf(body.openId)) return 'openId is required'
  // The id may be an empty string here, since only its type is tested; the root must also get past
  // textOf.
  const isSource = (source: unknown) =>
    isRecord(source) &&
    typeof source.id === 'string' &&
    textOf(source.root) !== undefined &&
    (source.kind === 'worktree' || source.kind === 'folder')
  return isListOf(body.sources, isSource) ? null : 'each source needs an id, a kind and a root'
}

export function validateImportRunRequest(request: unknown): string | null {
  if (!isRecord(request)) return 'request body must carry a request object'
  if (request.origin !== 'onboarding' && request.origin !== 'dialog') {
    return 'request.origin must be "onboarding" or "dialog"'
  }
  const isSource = (source: unknown) =>
    isRecord(source) &&
    isId(source.sourceId) &&
    isListOf(source.workspaceKeys, isId) &&
    isListOf(source.automationKeys, isId)
  return isListOf(request.sources, isSource) ? null : 'each source needs a sourceId, workspaceKeys and automationKeys'
}

export function validateSyncRunParams(params: unknown): string | null {
  if (!isRecord(params)) return 'request body must carry a params object'
  const { type, target, ai, push } = params
  if (type !== undefined && type !== 'rebase' && type !== 'merge') return 'params.type must be "rebase" or "merge"'
  // The type is settled first because startsWith below needs a string.
  if (typeof target !== 'string' || target === '') return 'params.target must be a non-empty string'
  // Git would read it as an option.
  if (target.startsWith('-')) return 'params.target must not start with a dash'
  if (ai !== undefined && typeof ai !== 'boolean') return 'params.ai must be a boolean'
  if (push !== undefined && typeof push !== 'boolean') return 'params.push must be a boolean'
  return null
}

/** Checks a conversation that was found in an agent program's own store. Answers why it is invalid, or null. */
export function validateDiscoveredConversation(input: unknown): string | null {
  if (!isRecord(input) || ![input.adapterId, input.sessionId, input.cwd].every(isId)) {
    return 'A discovered conversation identity is required'
  }
  const { resumeSource, conversationScope, accountId } = input
  if (resumeSource !== undefined && !isResumeSource(resumeSource)) {
    return 'Refresh the conversation list and choose this conversation again'
  }
  if (conversationScope !== undefined && !isId(conversationScope)) return 'A selected conversation store is required'
  // A missing account and a null one differ. With a resumeSource and no accountId the answer is a
  // refusal, while accountId null passes as an explicit statement that there is none.
  if (accountId === undefined) {
    const needsAccount = resumeSource !== undefined || conversationScope !== undefined
    return needsAccount ? 'A selected conversation account is required' : null
  }
  return accountId === null || isId(accountId) ? null : 'The selected conversation account is invalid'
}

/** Fails the request when there is a reason to refuse it. */
export function requireValid(refusal: string | null): void {
  if (refusal !== null) throw invalidRequest(refusal)
}

/**
 * Version 2 needs a filePath; version 1 passes without one, and any other version fails.
 */
const isResumeSource = (source: unknown) =>
  isRecord(source) &&
  isId(source.store) &&
  isId(source.family) &&
  (source.version === 1 || (source.version === 2 && isId(source.filePath)))

/**
 * Blank text and text with a NUL character fail. The value isn't trimmed for the caller: ' a '
 * passes and keeps its spaces.
 */
const isId = (value: unknown) => typeof value === 'string' && value.trim() !== '' && !value.includes('\0')
