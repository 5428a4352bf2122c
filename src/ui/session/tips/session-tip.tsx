/*
 * Renders the tooltips of sessions and of resource rows as tables of labels and values. For a
 * session it gathers accounts, capabilities and the current time through hooks, hands them to
 * `sessionTooltipModel`, and lays out the result above the session's further details. `RowTip`
 * does no lookup of its own: it takes finished rows, drops the empty ones and draws the rest.
 */
import { KeyValueTable, type TipDetail } from '#ui/components/primitives/tooltip/key-value-table.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { SessionRecord } from '#common/session/record.ts'
import { IdleSessionDetails } from '../cards/idle-session-details.tsx'
import { SessionCardDetails } from '../cards/session-card-details.tsx'
import { useCapabilitiesForSelections, agentPickKey } from '#ui/work/agents/adapter-capabilities.ts'
import { useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import type { ResourceRowModel } from '#ui/work/menus/resource-row-model.ts'
import styles from '#ui/work/rows/rows.module.css'
import { effortNameOf, sessionTooltipModel } from './session-tooltip.ts'

interface SessionTipProps {
  session: SessionRecord
  branch?: string | undefined
  repo?: string | undefined
}

/** The tooltip of a session. Give the tooltip the size `card`. */
export function SessionTip({ session, branch, repo }: SessionTipProps) {
  const t = useTranslation()
  // The same moment goes into every text of the model, so that waits and status can't disagree.
  const now = useNow()
  const { accounts } = useAgentAccounts()
  const pick = { adapterId: session.adapterId, accountId: session.accountId }
  // The hook takes a list and answers a map, so the single pick is looked up again by the key made
  // from it.
  const capabilities = useCapabilitiesForSelections([pick]).get(agentPickKey(pick))
  const effort = effortNameOf(session)
  const data = sessionTooltipModel(session, t, { accounts, capabilities, branch, effort, repo, now })
  // The model leaves out `background` and `facts` when they are empty; the defaults give the
  // details below a complete shape.
  const { account, agent, background = { shown: [], more: 0 }, facts = [], signedInAs, status, sourceSessionId } = data
  // Answers a list of one or none, so that spreading it leaves no blank row. With neither account
  // nor login, the joined account text is an empty string and its row disappears as well.
  const row = (label: string, value: string | undefined): TipDetail[] => (value ? [{ label, value }] : [])
  return (
    <div className={styles.tip}>
      <KeyValueTable
        title={data.title}
        layout="table"
        details={[
          { label: t('taskDetail.tip.status'), value: status.label, tone: status.dotClass },
          ...[data.statusDetail, data.reports, data.reportsHint].flatMap((value) =>
            value ? [{ value, meta: true }] : [],
          ),
          ...row(t('taskDetail.tip.agent'), agent),
          ...row(t('taskDetail.tip.account'), [account, signedInAs].filter(Boolean).join(' · ')),
          ...row(t('composer.settings.model'), data.model),
          ...row(t('composer.settings.mode'), data.mode),
          ...row(t('composer.settings.effort'), data.effort),
          ...row(t('taskDetail.tip.repo'), data.repo),
          ...row(t('taskDetail.tip.branch'), data.branch),
          ...row(t('taskDetail.tip.path'), data.path),
        ]}
      />
      <SessionCardDetails
        data={{ facts: facts.map((text) => ({ id: text, text })), background, sourceSessionId }}
        session={session}
        showFacts
        showContext
      />
      <IdleSessionDetails session={session} />
    </div>
  )
}

/** The tooltip of a resource's row. Give the tooltip the size `card`. */
export function RowTip({ tip: { title, rows } }: { tip: NonNullable<ResourceRowModel['tip']> }) {
  // Callers write conditional rows such as `facts && {...}`, which leave null, undefined or false
  // in the list. Whatever tone a remaining row has, it gets the warning class.
  const details = rows
    .filter((row) => row !== null && row !== undefined && row !== false)
    .map(({ label, value, tone }) => ({ label, value, tone: tone && styles.warning }))
  return <KeyValueTable title={title} layout="table" details={details} />
}
