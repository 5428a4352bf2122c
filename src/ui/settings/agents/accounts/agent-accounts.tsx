/*
 * Shows the accounts section of an agent's settings in one of two forms. Agents that support
 * several accounts get an ordered list of rows, with a button to add one and controls to move
 * them; others get a single login to sign in to or out of. The order is stored as a setting under
 * a key made from the agent's id, and comes back through `orderOf` to sort the list on the next
 * render. Adding an account leads straight on to its sign-in.
 */
import { useQuery } from '@tanstack/react-query'
import { Plus } from 'lucide-react'
import { inAccountOrder } from '#common/agents/account-switch.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { ButtonRow, SettingSaveStatus, settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { adapterAuthStatusQuery, agentAccountsQuery, useAddAgentAccount } from '#ui/work/agents/adapter-queries.ts'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import { useLimitMode } from '#ui/session/view/limit/use-limit-model.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import styles from '../agents.module.css'
import { AccountRow } from './account-row.tsx'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { useState } from 'react'

/** Who the agent works as. */
export function AgentAccounts({ agent }: { agent: AgentListEntry }) {
  // Several accounts are listed even if the agent isn't installed, so existing ones can still be
  // managed; only adding and signing in need the program. A single login is shown only for an
  // installed agent.
  if (agent.supportsMultiAccount) return <SeveralAccounts agent={agent} />
  return agent.installed ? <OwnLogin agent={agent} /> : null
}

function SeveralAccounts({ agent }: { agent: AgentListEntry }) {
  const t = useTranslation()
  const { id: adapterId, name } = agent
  // Used for the loading and error states alone; the accounts themselves come from
  // `useAgentAccounts`. After a failed reload the error can therefore stand above rows that are
  // still known.
  const { isPending, error } = useQuery(agentAccountsQuery(useBackendClient()))
  const { accounts: all, orderOf } = useAgentAccounts()
  // Filters by agent before ordering, so the positions passed to `move` count this agent's
  // accounts only.
  const accounts = inAccountOrder(
    all.filter(({ baseAdapterId }) => baseAdapterId === adapterId),
    orderOf(adapterId),
  )
  const add = useAddAgentAccount()
  const openSignIn = useOpenAttemptDialog()
  // Decides only which caption explains the order below the list.
  const [limitMode] = useLimitMode()
  const { mutate: store } = useSetSetting()
  // The same key serves for storing the order and for the save status beside the title; if they
  // differed, a failed save would go unseen.
  const orderKey = agentSettingKey(adapterId, 'limitFallbackAccounts')
  const orderLabel = t('settings.agents.accountOrder.label')

  // Stores the complete order of this agent's accounts, not just the two that changed places, so
  // accounts that had no stored position get one with the first move. `to` is the position in the
  // finished list.
  function move(from: number, to: number) {
    const ids = accounts.map(({ id }) => id)
    // The inner `splice` runs first, as an argument, and takes the id out; the outer one then puts
    // it in at `to`. For [a, b, c], `move(2, 1)` leaves [a, b] and inserts c at 1, giving [a, c,
    // b].
    ids.splice(to, 0, ...ids.splice(from, 1))
    // The setting's value is a string, so the list is stored as JSON.
    store({ key: orderKey, value: JSON.stringify(ids) })
  }
  const addAccount = () =>
    add.mutate(adapterId, {
      // The sign-in needs the id that the back end gave the new account, so it can open only after
      // success. If the sign-in is abandoned, the account stays in the list and its row offers to
      // sign in.
      onSuccess: ({ id: accountId }) =>
        openSignIn?.({ prompt: { adapterId, adapterName: name, authMethods: [] }, accountId }),
    })
  // The anchor carries the id of the order setting, so a link to that setting leads to this whole
  // section. The first row gets no way up and the last no way down, which keeps `move` within the
  // list; the caption about order appears from two accounts on.
  return (
    <SettingAnchor settingId={`agents.${adapterId}.limit-fallback-accounts`}>
      <SettingsSection
        id="agent-accounts"
        title={t('settings.agents.accounts')}
        aside={
          <>
            <SettingSaveStatus settingKey={orderKey} label={orderLabel} />
            {agent.installed && (
              <Button size="sm" loading={add.isPending} onClick={addAccount}>
                <Plus aria-hidden />
                {t('settings.agents.addAccount')}
              </Button>
            )}
          </>
        }
      >
        {isPending && <LoadingStatus label={t('common.loading')} />}
        {error && (
          <p role="alert" className={styles.error}>
            {error.message}
          </p>
        )}
        {accounts.map((account, index) => (
          <AccountRow
            key={account.id}
            agent={agent}
            account={account}
            hasColours={accounts.some(({ color }) => color !== undefined)}
            onMoveUp={index > 0 ? () => move(index, index - 1) : undefined}
            onMoveDown={index < accounts.length - 1 ? () => move(index, index + 1) : undefined}
          />
        ))}
        {accounts.length > 1 && (
          <p className={settingsTextStyles.help}>
            {t(
              limitMode === 'automatic'
                ? 'settings.agents.accountOrder.captionAutomatic'
                : 'settings.agents.accountOrder.captionSuggest',
            )}
          </p>
        )}
      </SettingsSection>
    </SettingAnchor>
  )
}

/** The login of an agent that can have only one. */
function OwnLogin({ agent: { id: adapterId, name } }: { agent: AgentListEntry }) {
  // Works on the login with a null account id throughout: for reading the status, signing in and
  // signing out.
  const t = useTranslation()
  const { data: status } = useQuery(adapterAuthStatusQuery(useBackendClient(), adapterId, null))
  const openSignIn = useOpenAttemptDialog()
  const [isSigningOut, setSigningOut] = useState(false)
  // Without a status the section is left out altogether, both while the query loads and if it
  // fails with nothing cached.
  if (!status) return null
  // The label falls back from the identity to a plain "signed in" or "signed out" text, and a
  // refusal's message takes the place of the identity's detail.
  const { authenticated, identity, refusal } = status
  return (
    <SettingsSection id="agent-accounts" title={t('settings.agents.accounts')}>
      <ButtonRow
        label={identity?.label ?? t(authenticated ? 'settings.agents.signedIn' : 'composer.settings.accountSignedOut')}
        help={refusal?.message ?? identity?.detail}
      >
        {authenticated ? (
          <Button size="sm" onClick={() => setSigningOut(true)}>
            {t('settings.agents.signOut')}
          </Button>
        ) : (
          openSignIn && (
            <Button
              size="sm"
              onClick={() => openSignIn({ prompt: { adapterId, adapterName: name, authMethods: [] }, accountId: null })}
            >
              {t('session.continueAs.signIn')}
            </Button>
          )
        )}
      </ButtonRow>
      {isSigningOut && (
        <SignOutDialog adapterId={adapterId} agentName={name} accountId={null} onClose={() => setSigningOut(false)} />
      )}
    </SettingsSection>
  )
}
