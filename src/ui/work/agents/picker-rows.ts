import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { decodeAgentOption, type AgentOption } from './agent-options.ts'

export interface AgentRow {
  kind: 'row'
  key: string
  option: AgentOption
  adapterId: string
  accountId: string | null
  adapterName: string
  /**
   * How the row names itself. `indented`: it stands below its agent's heading. `qualified`: it was found by a search,
   * so it names its agent too.
   */
  form: 'flat' | 'indented' | 'qualified'
  searchText: string
}

export type PickerRow = AgentRow | { kind: 'heading'; key: string; label: string } | { kind: 'divider'; key: string }

/** The rows of an agent picker. Each group of `groups` holds the options of one agent. */
export function buildAgentPickerRows(groups: readonly (readonly AgentOption[])[], querying: boolean): PickerRow[] {
  const rows: PickerRow[] = []
  let hadHeading = false
  for (const options of groups.filter((group) => group.length > 0)) {
    const adapterId = decodeAgentOption(options[0]!.value)?.adapterId ?? ''
    const name = options[0]!.adapterName ?? options[0]!.name
    const hasSeveral = options.length > 1
    const isFirst = rows.length === 0
    if (!querying && !isFirst && (hasSeveral || hadHeading)) rows.push({ kind: 'divider', key: `divider:${adapterId}` })
    if (!querying && hasSeveral) rows.push({ kind: 'heading', key: `heading:${adapterId}`, label: name })
    hadHeading = hasSeveral
    const several = querying ? 'qualified' : 'indented'
    rows.push(...options.map((option) => rowOf(option, name, hasSeveral ? several : 'flat')))
  }
  return rows
}

function rowOf(option: AgentOption, adapterName: string, form: AgentRow['form']): AgentRow {
  const { account, name, value } = option
  const { accountId = null, adapterId = '' } = decodeAgentOption(value) ?? {}
  const searchText = [adapterName, name, account?.label, account?.login].filter(Boolean).join(' ')
  return { kind: 'row', key: value, option, adapterId, accountId, adapterName, form, searchText }
}

export interface AgentRowLabel {
  /** The agent's name, shown before the account's. */
  lead: string | null
  primary: string
  /** The account's login, or why the account can't be used. */
  status: string | null
  org: string | null
}

/** The texts of a row. `state` is shown for an account without a login, such as "Signed out". */
export function agentPickerRowLabel(
  { adapterName, form, option }: Pick<AgentRow, 'adapterName' | 'form' | 'option'>,
  org: string | null = null,
  state: string | null = null,
): AgentRowLabel {
  const { account, groupName = null, name } = option
  const isQualified = form === 'qualified'
  if (!account) return { lead: isQualified ? groupName : null, primary: name, status: null, org: null }
  const own = ownLabel(account, adapterName)
  const { isCli, login } = account
  if (isCli) {
    return form === 'indented'
      ? { lead: null, primary: 'CLI', status: login, org }
      : { lead: null, primary: name, status: login === name ? null : login, org }
  }
  const lead = isQualified ? adapterName : null
  if (login) return { lead, primary: own ?? login, status: own ? login : null, org }
  if (state === null) return { lead: own ? lead : null, primary: own ?? adapterName, status: null, org: null }
  return { lead, primary: own ?? '', status: state, org: null }
}

/** The account's label if the person chose it; null for a default label. */
const ownLabel = ({ label, login }: ListedAgentAccount, adapterName: string): string | null =>
  label.trim() === '' || label === adapterName || label === login ? null : label

export interface InheritRow {
  kind: 'inherit'
  key: string
  label: string
  description: string
  searchText: string
  onSelect: () => void
}

/** The first rows of a picker that lets the choice be inherited from a default. */
export const inheritAgentRows = (
  label: string,
  description: string,
  onSelect: () => void,
): [InheritRow, Extract<PickerRow, { kind: 'divider' }>] => [
  { kind: 'inherit', key: 'inherit-agent', label, description, searchText: `${label} ${description}`, onSelect },
  { kind: 'divider', key: 'divider:inherit-agent' },
]
