/*
 * Puts a button for the window's own profile into the top bar, with a menu that leads to other
 * profiles here and on other machines. ProfileMenu turns the profiles snapshot into a menu model
 * on each render and hands its parts to small row components, which keep no state. A choice
 * travels back through their onOpen callbacks to the two opening functions that ProfileMenu got
 * from its hooks. Adding a profile goes another way: it sets a flag, and a dialog from the flows
 * appears beside the menu.
 */
import { useRouter } from '@tanstack/react-router'
import { Plus, Settings } from 'lucide-react'
import { Suspense, useState } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useOpenHostProfile, type HostProfileTarget } from '#ui/remote/profiles/use-open-host-profile.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { ProfileAvatar } from './profile-avatar.tsx'
import { buildProfileMenuModel, type ListedProfile, type ProfileMenuModel } from './profile-list.ts'
import { useOpenProfile } from './use-open-profile.ts'
import styles from './profiles.module.css'

/** Under which profile the window works, and the way to the others. Nothing while there is only one. */
function ProfileMenu() {
  const t = useTranslation()
  const router = useRouter()
  const state = useHostProfilesState()
  const open = useOpenProfile()
  const openThere = useOpenHostProfile()
  const { 'add-profile': AddProfile } = useFlows()
  // Kept here and not in the menu's content, because the dialog is rendered outside the
  // DropdownMenu and has to stay when the menu closes.
  const [isAdding, setAdding] = useState(false)
  const isCompact = useCompactLayout()
  // The hooks stand above this line, since React needs the same hooks in the same order on every
  // render, also on those that show nothing.
  if (isCompact || !state) return null
  // A current id that the entries don't know makes the default profile the current one: with
  // current "p9" and entries p1 and p2, the button shows the default, and p1 and p2 are the
  // others.
  const { current, others, hosts } = buildProfileMenuModel(state, t)
  // Without a way to open them, profiles of other machines don't count below either: no others
  // here and one host give 0 + 0, so the button stays away.
  const shownHosts = openThere ? hosts : []
  if (others.length + shownHosts.length === 0) return null
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" iconOnly aria-label={t('profiles.menu.label', { name: current.name })}>
            <ProfileAvatar profile={current} />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <CurrentProfileHeader profile={current} />
          <DropdownMenuSeparator />
          {others.length > 0 && <OtherProfilesMenuSection others={others} onOpen={(id) => void open(id)} />}
          {openThere &&
            shownHosts.map((host) => (
              <HostProfileMenuGroup key={host.id} host={host} onOpen={(target) => void openThere(target)} />
            ))}
          <DropdownMenuSeparator />
          <DropdownMenuItem
            handsOffFocus
            onSelect={() => void openSettingsPlace(router, { href: '/settings/profiles' })}
          >
            <Settings aria-hidden className={iconClass()} />
            {t('profiles.menu.manage')}
          </DropdownMenuItem>
          <AddProfileMenuItem onAdd={() => setAdding(true)} />
        </DropdownMenuContent>
      </DropdownMenu>
      <Suspense>
        {isAdding && AddProfile && <AddProfile via="command" state={state} onClose={() => setAdding(false)} />}
      </Suspense>
    </>
  )
}

/**
 * A plain block and not a menu item, so the window's own profile can't be chosen.
 */
function CurrentProfileHeader({ profile }: { profile: ListedProfile }) {
  const t = useTranslation()
  return (
    <div className={styles.current}>
      <ProfileAvatar profile={profile} />
      <span>{profile.name}</span>
      <small>{t('profiles.menu.thisWindow')}</small>
    </div>
  )
}

interface OtherProfilesMenuSectionProps {
  others: readonly ListedProfile[]
  /**
   * Null asks for the default profile.
   */
  onOpen: (id: string | null) => void
}

/**
 * The word "default" serves as the React key alone; onOpen gets the null id as it is.
 */
function OtherProfilesMenuSection({ others, onOpen }: OtherProfilesMenuSectionProps) {
  const t = useTranslation()
  return (
    <DropdownMenuGroup aria-label={t('profiles.menu.others')}>
      <DropdownMenuLabel>{t('profiles.menu.others')}</DropdownMenuLabel>
      {others.map((profile) => (
        <ProfileMenuRow key={profile.id ?? 'default'} profile={profile} onOpen={() => onOpen(profile.id)} />
      ))}
    </DropdownMenuGroup>
  )
}

/**
 * The running hint is given twice on purpose: the aria-label replaces the row's content as its
 * accessible name, so the visible hint would not be part of it. The default profile is listed as
 * running at all times and therefore carries the hint whenever it stands here.
 */
function ProfileMenuRow({ profile, onOpen }: { profile: ListedProfile; onOpen: () => void }) {
  const t = useTranslation()
  return (
    <DropdownMenuItem
      aria-label={t('profiles.menu.open', { name: profile.name })}
      aria-description={profile.running ? t('profiles.menu.running') : undefined}
      onSelect={onOpen}
    >
      <ProfileAvatar profile={profile} size="xs" />
      {profile.name}
      {profile.running && <small className={styles.hint}>{t('profiles.menu.running')}</small>}
    </DropdownMenuItem>
  )
}

interface HostProfileMenuGroupProps {
  /**
   * Taken from the model's return type, so a change in buildProfileMenuModel reaches this group
   * through the compiler.
   */
  host: ProfileMenuModel['hosts'][number]
  onOpen: (target: HostProfileTarget) => void
}

/** The profiles of another machine. */
function HostProfileMenuGroup({ host: { id: hostId, machine, rows }, onOpen }: HostProfileMenuGroupProps) {
  // A target needs both ids, the machine's and that of the profile on it. The callback also gets
  // the name as shown, which is the translated substitute where the profile has none.
  const t = useTranslation()
  const heading = t('profiles.hosts.heading', { machine })
  return (
    <DropdownMenuGroup aria-label={heading}>
      <DropdownMenuLabel>{heading}</DropdownMenuLabel>
      {rows.map(({ id: serverId, name, color, initial }) => (
        <DropdownMenuItem
          key={serverId}
          aria-label={t('profiles.hosts.openLabel', { name, machine })}
          onSelect={() => onOpen({ hostId, serverId, name, machine })}
        >
          <ProfileAvatar profile={{ color, initial }} size="xs" />
          {name}
        </DropdownMenuItem>
      ))}
    </DropdownMenuGroup>
  )
}

/**
 * Reports the choice and no more; ProfileMenu decides whether a dialog can be shown.
 */
function AddProfileMenuItem({ onAdd }: { onAdd: () => void }) {
  const t = useTranslation()
  return (
    <DropdownMenuItem handsOffFocus onSelect={onAdd}>
      <Plus aria-hidden className={iconClass()} />
      {t('profiles.menu.add')}
    </DropdownMenuItem>
  )
}

export default { side: 'end', order: 95, Component: ProfileMenu } satisfies TopBarSlot
