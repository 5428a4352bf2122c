/*
 * Asks with which local account a profile of another machine is to open, then has the bridge open
 * it. The accounts, the signed-in user and the known host profiles are read first, and together
 * they give the options and the one selected at first. A pick by the person overrides that one.
 * Confirming sends the option's sign-in; success closes the dialog, while a failure leaves it open
 * with the error shown.
 */
import { useMutation, useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { LocalAccount, TakenSignIn } from '#contract/desktop-channels/profiles.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogWarning,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAuthState, whoamiQuery } from '#ui/shell/gate/auth-state.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import type { HostProfileTarget } from './use-open-host-profile.ts'

interface AccountOption {
  /** The account's id, or `later`. */
  value: string
  title: string
  description?: string
  signIn?: TakenSignIn
}

interface AccountTarget {
  /**
   * The name of the profile to open, used in the text on switching accounts.
   */
  name: string
  /** The address of the account with which the profile's server is signed in. */
  serverAccountEmail: string | null
  /**
   * The id of the user signed in to this window, or undefined where that isn't known.
   */
  ownAccountId: string | undefined
}

/**
 * Shares its place with the account ids as an option's value. Its option has no `signIn`, so the
 * profile opens without an account.
 */
const later = 'later'

/**
 * Keeps the order of the accounts and puts `later` last, so the list has an option even without
 * accounts.
 */
function listAccountOptions(
  accounts: readonly LocalAccount[],
  { name, serverAccountEmail }: AccountTarget,
  t: Translator,
): AccountOption[] {
  // Joins profile names by the rules of the language, in English as in "Home, Work, and Lab".
  const names = new Intl.ListFormat(t.locale, { type: 'conjunction' })
  return [
    ...accounts.map(({ accountId, email, profiles, sourceProfileId, onServer }) => {
      const signedIn = t('profiles.openHost.signedInIn', { profiles: names.format(profiles) })
      // The server would change accounts only if it's signed in and this account isn't on it.
      // Without an address there is nothing to switch from.
      const switches = serverAccountEmail !== null && !onServer ? [t('profiles.openHost.switches', { name })] : []
      return {
        value: accountId,
        title: email,
        description: [signedIn, ...switches].join(' '),
        signIn: { accountId, profileId: sourceProfileId },
      }
    }),
    { value: later, title: t('profiles.openHost.signInLater') },
  ]
}

/**
 * An account already on the server wins, then the window's own, then `later`. If the own account
 * is `a` and only `b` is on the server, `b` is selected; if neither is listed, `later` is.
 */
const chooseAtFirst = (accounts: readonly LocalAccount[], { ownAccountId }: AccountTarget) =>
  (accounts.find(({ onServer }) => onServer) ?? accounts.find(({ accountId }) => accountId === ownAccountId))
    ?.accountId ?? later

interface OpenHostProfileDialogProps {
  target: HostProfileTarget
  onClose: () => void
}

/** Lets the person choose the account with which a profile of another machine opens here. */
export function OpenHostProfileDialog({ target, onClose }: OpenHostProfileDialogProps) {
  const t = useTranslation()
  const client = useBackendClient()
  const { hostId, serverId, name, machine } = target
  const { data: auth } = useAuthState()
  // A disabled query is pending but not loading. The check before rendering therefore uses
  // `isLoading`, as `isPending` would keep the dialog hidden from people who aren't signed in.
  const whoami = useQuery({ ...whoamiQuery(client), enabled: auth?.authenticated === true })
  const state = useHostProfilesState()
  // Stays undefined until the person picks. The first choice can't be the initial state, as the
  // accounts aren't read yet at the first render.
  const [chosen, setChosen] = useState<string>()
  // `gcTime: 0` drops the answer when the dialog goes, so that the next opening reads the accounts
  // afresh. Without retries, a failure shows at once.
  const read = useQuery({
    queryKey: ['localAccounts', hostId, serverId],
    queryFn: async () => (await getHostBridge()?.profiles?.localAccounts?.(hostId, serverId)) ?? [],
    gcTime: 0,
    retry: false,
  })
  const open = useMutation({
    // For `later` the third argument is undefined, not an object with an empty `signIn`.
    mutationFn: async (signIn: TakenSignIn | undefined) =>
      getHostBridge()?.profiles?.openHostProfile?.(hostId, serverId, signIn && { signIn }),
    onSuccess: onClose,
  })
  // The choice must not change under the person's hand.
  if (!state || read.isPending || whoami.isLoading) return null

  const accounts = read.data ?? []
  // Undefined if the host or the profile is no longer listed, which then counts as a server
  // without an account.
  const there = state.hostProfiles.find(({ id }) => id === hostId)?.profiles.find(({ id }) => id === serverId)
  const account: AccountTarget = {
    name,
    serverAccountEmail: there?.serverAccountEmail ?? null,
    ownAccountId: whoami.data?.user.id,
  }
  const options = listAccountOptions(accounts, account, t)
  const value = chosen ?? chooseAtFirst(accounts, account)
  // If reading the accounts failed, the warning stands above a list with `later` alone, which can
  // still be confirmed. An error from opening takes precedence.
  const failure = open.error ?? read.error
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t('profiles.openHost.title', { name, machine })}</DialogTitle>
          <DialogDescription>{t('profiles.openHost.body')}</DialogDescription>
        </DialogHeader>
        <RadioList
          aria-label={t('profiles.openHost.body')}
          name="host-profile-account"
          value={value}
          onValueChange={setChosen}
        >
          {options.map((option) => (
            <RadioListOption
              key={option.value}
              value={option.value}
              title={option.title}
              description={option.description}
            />
          ))}
        </RadioList>
        {failure && <DialogWarning>{errorMessage(failure)}</DialogWarning>}
        <DialogFooter>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            variant="primary"
            loading={open.isPending}
            onClick={() => open.mutate(options.find((option) => option.value === value)?.signIn)}
          >
            {t('profiles.menu.open', { name })}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
