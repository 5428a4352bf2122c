/*
 * Works out what a session's tooltip says, without rendering or loading anything.
 * `sessionTooltipModel` takes the session with the accounts, capabilities and names that the
 * caller has looked up, and its helpers settle the cases where several sources compete: the
 * model's name, the reason for the status and the account. Values that would be empty are mostly
 * left out or undefined, so the view can drop their rows.
 */
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import { findModelOption, nameOfValue } from '#common/agents/selection/config-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { isEffortOption } from '#ui/agents/settings/selection.ts'
import { describeSessionAgent } from '#ui/work/agents/session-agent.ts'
import { applyCapabilityCatalog } from '../data/capabilities/apply-catalog.ts'
import { sessionStatusDot } from '../status/status-dot.ts'
import { accountIdOf } from '#ui/work/agents/use-account-data.ts'
import { agentErrorText } from '../view/status/agent-error-text.ts'
import {
  attentionHint,
  attentionItem,
  attentionTitle,
  sessionWaitReason,
  sessionWaitText,
} from '../view/status/attention.ts'
import { agentStateLabel, turnRetryWaitText, usageLimitWait } from '../view/status/state-label.ts'
import { homeKindOf } from '#ui/work/rows/session-home.ts'
import { terminalFolderPlacement } from '#ui/work/rows/terminal-rows.tsx'
import { toneClass } from './tone-class.ts'

/** Everything that a tooltip can show of a session. */
export interface SessionTooltipData {
  /** The agent's id. */
  provider: string
  title: string
  agent: string
  model: string | undefined
  mode: string | undefined
  effort: string | undefined
  /** The settings were read from the program's output, and may have changed since. */
  observed: boolean
  /** The account's name; only when the agent has several accounts and the login doesn't tell them apart. */
  account: string | undefined
  /**
   * The login of the matching account, which may be there even when `account` is not.
   */
  signedInAs: string | undefined
  accountColor?: string
  status: { label: string; dotClass: string | undefined; pulse: boolean }
  statusDetail?: string
  /** What the program reports to be waiting for, and where to answer that. */
  reports?: string
  reportsHint?: string
  branch: string | undefined
  repo: string | undefined
  /**
   * Undefined for a session in the task folder, and when the worktree has no path.
   */
  path: string | undefined
  facts?: string[]
  /**
   * The first few descriptions, and the number of those that didn't fit.
   */
  background?: { shown: string[]; more: number }
  sourceSessionId?: string
}

interface SessionTooltipOptions {
  accounts?: readonly ListedAgentAccount[] | undefined
  capabilities?: ModelCatalog | null | undefined
  model?: string | undefined
  mode?: string | undefined
  /**
   * Passed through as it is; `effortNameOf` gets it from a session.
   */
  effort?: string | undefined
  branch?: string | undefined
  repo?: string | undefined
  now?: number
}

/**
 * With seven described tasks, five are shown and `more` is 2; with three, `more` is 0.
 */
const maxBackgroundTasks = 5

/**
 * The optional fields are spread in on a condition, so a missing detail, fact or background leaves
 * no key at all. Of the options, `given` keeps `model` and `mode`, which win over the names found
 * in the session.
 */
export function sessionTooltipModel(
  session: SessionRecord,
  t: Translator,
  { accounts, capabilities, branch, effort, repo, now = Date.now(), ...given }: SessionTooltipOptions,
): SessionTooltipData {
  const agent = describeSessionAgent(session, accounts)
  // The names of model and mode are looked up in this record, so the catalog has to be applied
  // before. External sessions keep what they reported themselves.
  const record = session.external ? session : applyCapabilityCatalog(session, capabilities)
  const { tone, pulse } = sessionStatusDot(session)
  const detail = statusDetailOf(session, t, now)
  const item = attentionItem(session)
  const { folder, silent } = terminalFolderPlacement(session, t, { folderReported: true, programReporting: false })
  // Either entry may be undefined or false; the filter keeps the texts.
  const facts = [folder?.label, silent && t('hookHealth.session.title', { agent: agent.harnessName })].filter(
    (fact) => typeof fact === 'string',
  )
  // Blank descriptions go before the list is cut, so they neither take a place nor count towards
  // `more`.
  const background = (session.backgroundTasks ?? []).map(({ description }) => description.trim()).filter(Boolean)
  return {
    provider: agent.provider,
    title: session.label,
    agent: agent.harnessName,
    model: given.model ?? modelNameOf(record),
    mode: given.mode ?? record.availableModes?.find(({ id }) => id === record.currentModeId)?.name,
    effort,
    observed: session.observed !== undefined,
    ...accountTexts(session, accounts, agent.accountOrdinal),
    ...(agent.accountColor && { accountColor: agent.accountColor }),
    status: { label: agentStateLabel(t, session, now), dotClass: toneClass(tone), pulse },
    ...(detail && { statusDetail: detail }),
    ...(item?.kind === 'program' && { reports: attentionTitle(item, t), reportsHint: attentionHint(item, t) }),
    branch,
    repo,
    path: homeKindOf(session) === 'task-folder' ? undefined : session.worktreePath || undefined,
    ...(facts.length > 0 && { facts }),
    ...(background.length > 0 && {
      background: {
        shown: background.slice(0, maxBackgroundTasks),
        more: Math.max(0, background.length - maxBackgroundTasks),
      },
    }),
    ...(session.sourceSessionId && { sourceSessionId: session.sourceSessionId }),
  }
}

/**
 * An option whose current value isn't a string, such as a switch, has no name to show.
 */
const chosenNameOf = (option: SessionConfigOption | undefined): string | undefined =>
  option && typeof option.currentValue === 'string' ? nameOfValue(option, option.currentValue) : undefined

const modelNameOf = ({ configOptions = [] }: SessionRecord) => chosenNameOf(findModelOption(configOptions))

/** The name of the agent's thinking level, if it reports one. */
export const effortNameOf = ({ configOptions = [] }: Pick<SessionRecord, 'configOptions'>): string | undefined =>
  chosenNameOf(configOptions.find(isEffortOption))

/** Explains the session's status. */
function statusDetailOf(session: SessionRecord, t: Translator, now: number): string | undefined {
  const wait = turnRetryWaitText(t, session, now) ?? usageLimitWait(t, session, now)
  if (wait) return wait.tip
  const { adapterName, lastError } = session
  // A known error code gives a translated text; for others the raw message stands in.
  const error = lastError && (agentErrorText(t, lastError.code, adapterName) ?? lastError.message)
  // Uses `||`, so that an empty text falls through to the next source too.
  return sessionWaitText(sessionWaitReason(session), t) || error || undefined
}

const isSameName = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()

/**
 * Decides how to name the account without saying the same thing twice. Suppose the ordinal is 2.
 * The label "Work" with the login "ada" gives both; the label "Ada " with that login gives the
 * login alone; a blank label without a login gives "2".
 */
function accountTexts(
  { accountId, adapterId }: SessionRecord,
  accounts: readonly ListedAgentAccount[] | undefined,
  ordinal: number | undefined,
): Pick<SessionTooltipData, 'account' | 'signedInAs'> {
  // Both ids have to match, since an account id is looked up within its adapter.
  const account = accounts?.find((each) => each.baseAdapterId === adapterId && accountIdOf(each) === accountId)
  const signedInAs = account?.login ?? undefined
  // Without an ordinal the account isn't named, but a known login is still passed on.
  if (!account || ordinal === undefined) return { account: undefined, signedInAs }
  // With no login the comparison is against an empty string, so any label that isn't blank counts
  // as the account's own.
  const isOwnLabel = account.label.trim() !== '' && !isSameName(account.label, signedInAs ?? '')
  if (isOwnLabel) return { account: account.label, signedInAs }
  return { account: signedInAs === undefined ? String(ordinal) : undefined, signedInAs }
}
