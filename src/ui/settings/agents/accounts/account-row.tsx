/*
 * Shows one account of an agent as a row with its name, state, usage, order buttons and a menu of
 * actions. The account's fields are first reduced to a display name and a signed-in flag, and
 * these decide which parts appear. Menu items mostly set `dialog`, which mounts one confirmation
 * at a time; renaming, colouring and keeping a drifted config go straight to the back end through
 * `useAccountChange`. Sign-in is a single function shared by the button, the usage part and the
 * switch dialog. Below the row's controls comes one `DriftRow` for each entry in `configDrift`.
 */
import { ChevronDown, ChevronUp, Ellipsis } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import type { ConfigDrift, ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { taskGroupColors } from '#common/tasks/organising.ts'
import { AccountSwatch } from '#ui/work/agents/account-items.tsx'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { InlineEditableText, type InlineEditableTextHandle } from '#ui/components/inputs/inline-editable-text.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useOpenAttemptDialog } from '#ui/work/agents/attempt-dialog.ts'
import { accountIdOf } from '#ui/work/agents/use-account-data.ts'
import styles from '../agents.module.css'
import { AccountUsage } from './account-usage.tsx'
import { HistoryModeDialog } from './history-mode-dialog.tsx'
import { RemoveAccountDialog } from './remove-account-dialog.tsx'
import { SignOutDialog } from './sign-out-dialog.tsx'
import { SwitchAccountDialog } from './switch-account-dialog.tsx'
import { useAccountChange } from './use-account-change.ts'

interface AccountRowProps {
  agent: AgentListEntry
  account: ListedAgentAccount
  /** Another account has a colour, so all make room for it. */
  hasColours: boolean
  /**
   * Undefined where the account can't go further that way. If both are undefined, as for a sole
   * account, the row has no order buttons.
   */
  onMoveUp: (() => void) | undefined
  onMoveDown: (() => void) | undefined
}

/**
 * One value instead of four flags, so two dialogs can't be open at once.
 */
type AccountDialog = 'sign-out' | 'switch' | 'history' | 'remove'

export function AccountRow({ agent, account, hasColours, onMoveUp, onMoveDown }: AccountRowProps) {
  const t = useTranslation()
  const { id, isCli, label, login, refused, signedInWithoutLogin, signedOut } = account
  // Sign-in and sign-out take this id, which may be null for the program's own login. Renaming,
  // colouring, removing and the config calls take the plain `id`.
  const accountId = accountIdOf(account)
  // A label equal to the agent's name counts as no name. With the agent "Claude", the label "Work"
  // is shown as the name and the login moves to the small line; the label "Claude" gives way to
  // the login, which the small line then leaves out so that it isn't shown twice.
  const hasOwnName = !isCli && label !== agent.name
  // An added account would go by its agent's name, as the program's own login does.
  const name = hasOwnName ? label : (login ?? (isCli ? label : t('settings.agents.newAccount')))
  const [dialog, setDialog] = useState<AccountDialog | null>(null)
  // `mutate` returns nothing and leaves failures to the hook's toast. `tryChange` returns the
  // promise, which the name field gets from `onCommit`, so that it can tell whether the rename
  // went through.
  const { mutate: change, mutateAsync: tryChange } = useAccountChange()
  const openSignIn = useOpenAttemptDialog()
  // Lets the menu's rename item start editing in the name field. It stays null for the program's
  // own login, whose name is plain text.
  const labelField = useRef<InlineEditableTextHandle>(null)
  // Either a login or the sign-in without one is enough, but `signedOut` and `refused` each
  // override it: an account with a known login that was refused is offered the sign-in button, not
  // its usage.
  const isSignedIn = Boolean(login ?? signedInWithoutLogin) && !signedOut && !refused
  // `openSignIn` may be undefined, in which case this does nothing; the row's button and the
  // switch item are left out then. The attempt carries `accountId`, so the new login goes to this
  // account and not to another of the same agent.
  const signIn = () =>
    openSignIn?.({ prompt: { adapterId: agent.id, adapterName: agent.name, authMethods: [] }, accountId })
  const close = () => setDialog(null)
  // A refusal is named before a missing sign-in, since a refused account also counts as not signed
  // in. A signed-in account has no state text, and `filter(Boolean)` drops the gap from the small
  // line.
  const stateText = refused
    ? t('composer.settings.accountRefused')
    : isSignedIn
      ? undefined
      : t('composer.settings.accountSignedOut')
  // The order buttons use `aria-disabled`, which, unlike `disabled`, doesn't by itself take focus
  // away when an account reaches the end of the list; the undefined handler is what makes a press
  // do nothing. The menu is left out for the program's own login while it is signed out, as it
  // would have no items. Each dialog is mounted only while chosen, so it starts with fresh state
  // each time it opens.
  return (
    <div role="group" aria-label={name} className={styles.account}>
      <AccountSwatch account={account} reserve={hasColours} />
      <span className={styles.names}>
        {isCli ? (
          <span>{name}</span>
        ) : (
          <InlineEditableText
            ref={labelField}
            value={name}
            label={t('settings.agents.accountName')}
            maxLength={200}
            onCommit={(next) => tryChange((client) => client.renameClaudeAccount(id, next))}
          />
        )}
        <small>
          {[hasOwnName && login, isCli && t('settings.agents.cliAccount'), stateText].filter(Boolean).join(' · ')}
        </small>
      </span>
      {account.historyMode === 'isolated' && !isCli && <InlineTag>{t('settings.agents.ownHistory')}</InlineTag>}
      {isSignedIn ? (
        <AccountUsage account={account} accountName={name} onSignIn={signIn} />
      ) : (
        openSignIn &&
        agent.installed && (
          <Button size="sm" onClick={signIn}>
            {t('session.continueAs.signIn')}
          </Button>
        )
      )}
      {(onMoveUp ?? onMoveDown) && (
        <span>
          <IconButton
            label={t('settings.agents.accountOrder.up', { name })}
            aria-disabled={!onMoveUp}
            onClick={onMoveUp}
          >
            <ChevronUp aria-hidden />
          </IconButton>
          <IconButton
            label={t('settings.agents.accountOrder.down', { name })}
            aria-disabled={!onMoveDown}
            onClick={onMoveDown}
          >
            <ChevronDown aria-hidden />
          </IconButton>
        </span>
      )}
      {(isSignedIn || !isCli) && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton label={t('settings.agents.accountActions', { name })}>
              <Ellipsis aria-hidden />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {isSignedIn && openSignIn && (
              <DropdownMenuItem onSelect={() => setDialog('switch')}>
                {t('settings.agents.switchAccount.action')}
              </DropdownMenuItem>
            )}
            {isSignedIn && (
              <DropdownMenuItem onSelect={() => setDialog('sign-out')}>{t('settings.agents.signOut')}</DropdownMenuItem>
            )}
            {!isCli && (
              <>
                <DropdownMenuItem onSelect={() => labelField.current?.edit()}>
                  {t('settings.agents.renameAccount')}
                </DropdownMenuItem>
                <ColourMenu
                  value={account.color ?? null}
                  onChange={(color) => change((client) => client.setClaudeAccountColor(id, color))}
                />
                {agent.supportsSharedHistory && (
                  <DropdownMenuItem onSelect={() => setDialog('history')}>
                    {t(
                      account.historyMode === 'shared'
                        ? 'settings.agents.isolateHistory'
                        : 'settings.agents.shareHistory',
                    )}
                  </DropdownMenuItem>
                )}
                <DropdownMenuSeparator />
                <DropdownMenuItem onSelect={() => setDialog('remove')}>
                  {t('settings.agents.removeAccount')}
                </DropdownMenuItem>
              </>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {account.configDrift?.map((drift) => (
        <DriftRow key={drift.name} accountId={id} drift={drift} />
      ))}
      {dialog === 'sign-out' && (
        <SignOutDialog adapterId={agent.id} agentName={agent.name} accountId={accountId} onClose={close} />
      )}
      {dialog === 'switch' && <SwitchAccountDialog account={account} name={name} onConfirm={signIn} onClose={close} />}
      {dialog === 'history' && (
        <HistoryModeDialog account={account} inPlace={agent.sharesHistoryInPlace === true} onClose={close} />
      )}
      {dialog === 'remove' && <RemoveAccountDialog accountId={id} name={name} onClose={close} />}
    </div>
  )
}

interface ColourMenuProps {
  /**
   * Null when the account has no colour.
   */
  value: string | null
  onChange: (color: string | null) => void
}

/**
 * Radio items need string values, so "no colour" is the empty string inside the menu and null
 * outside it. Picking "none" gives '' and `next || null` turns that into null for the back end; a
 * colour's name passes through unchanged.
 */
function ColourMenu({ value, onChange }: ColourMenuProps) {
  const t = useTranslation()
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>{t('settings.agents.accountColor')}</DropdownMenuSubTrigger>
      <DropdownMenuSubContent>
        <DropdownMenuRadioGroup value={value ?? ''} onValueChange={(next) => onChange(next || null)}>
          <DropdownMenuRadioItem value="">{t('settings.agents.accountColor.none')}</DropdownMenuRadioItem>
          {taskGroupColors.map((color) => (
            <DropdownMenuRadioItem key={color} value={color}>
              {t(`groupColor.${color}`)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}

/** `settings.json` as "settings", and `CLAUDE.md` as it is. */
const driftName = (name: string) => name.replace(/\.(json|toml|ya?ml)$/, '')

/**
 * Offers two ways out when an account's config file differs from the shared one: follow the shared
 * file, which asks first, or keep the account's own, which takes effect at once. Both buttons
 * point to the note by `id`, so a screen reader says which file they are about when several rows
 * repeat the same labels.
 */
function DriftRow({ accountId, drift: { name, sharedPath } }: { accountId: string; drift: ConfigDrift }) {
  const t = useTranslation()
  const id = useId()
  const client = useBackendClient()
  const [isAsking, setAsking] = useState(false)
  const { mutate: change } = useAccountChange()
  // The short form is for texts only. The back end gets the full `name`, because the ending is
  // part of what identifies the file.
  const item = driftName(name)
  // Closes the question before the call has an outcome, so a failure can't be shown in the dialog
  // and goes to a toast whose title names the file. The call bypasses `useAccountChange`, whose
  // toast would have only the error's message as its title.
  function follow() {
    setAsking(false)
    client.agent
      .relinkClaudeAccountSharedConfig(accountId, name)
      .catch((cause: unknown) => toast.error({ title: t('settings.agents.configDrift.failed', { item }), cause }))
  }
  return (
    <div className={styles.drift}>
      <span id={id}>{t('settings.agents.configDrift.note', { item })}</span>
      <Button size="xs" aria-describedby={id} onClick={() => setAsking(true)}>
        {t('settings.agents.configDrift.confirm')}
      </Button>
      <Button
        size="xs"
        variant="quiet"
        aria-describedby={id}
        onClick={() => change((agent) => agent.keepClaudeAccountOwnConfig(accountId, name))}
      >
        {t('settings.agents.configDrift.keep')}
      </Button>
      <ConfirmDialog
        open={isAsking}
        title={t('settings.agents.configDrift.confirmTitle', { item })}
        description={t('settings.agents.configDrift.confirmBody', { item, sharedPath })}
        confirmLabel={t('settings.agents.configDrift.confirm')}
        onConfirm={follow}
        onClose={() => setAsking(false)}
      />
    </div>
  )
}
