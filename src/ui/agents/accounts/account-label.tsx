import type { AgentAccount } from '#common/agents/account-switch.ts'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentPickerRowLabel, type AgentRow } from '#ui/work/agents/picker-rows.ts'

/** Why an account can't be used now, as the key of its text. */
const stateKeyOf = ({ refused, signedOut }: AgentAccount) =>
  refused ? 'composer.settings.accountRefused' : signedOut ? 'composer.settings.accountSignedOut' : null

/** An agent or one of its accounts, as a list of them names it. */
export function AgentAccountLabel({ row }: { row: AgentRow }) {
  const t = useTranslation()
  const { adapterName, option } = row
  const stateKey = option.account ? stateKeyOf(option.account) : null
  const state = stateKey && t(stateKey)
  const { lead, primary, status } = agentPickerRowLabel(row, null, state)
  const name = primary || adapterName
  return (
    <PickerItemText
      name={lead && lead !== name ? `${lead} · ${name}` : name}
      description={option.disabledReason ?? state ?? status ?? undefined}
    />
  )
}
