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
import { useOpenHostProfile } from '#ui/remote/profiles/use-open-host-profile.ts'
import { useHostProfilesState } from '#ui/shell/hooks/use-host-profiles-state.ts'
import { ProfileAvatar } from './profile-avatar.tsx'
import { initialOf, listProfiles } from './profile-list.ts'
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
  const [isAdding, setAdding] = useState(false)
  const isCompact = useCompactLayout()
  const hosts = openThere ? (state?.hostProfiles.filter((host) => host.profiles.length > 0) ?? []) : []
  if (isCompact || !state || state.entries.length + hosts.length === 0) return null
  const profiles = listProfiles(state, t)
  const current = profiles.find(({ isCurrent }) => isCurrent) ?? profiles[0]!
  const others = profiles.filter((profile) => profile !== current)
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" iconOnly aria-label={t('profiles.menu.label', { name: current.name })}>
            <ProfileAvatar profile={current} />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <div className={styles.current}>
            <ProfileAvatar profile={current} />
            <span>{current.name}</span>
            <small>{t('profiles.menu.thisWindow')}</small>
          </div>
          <DropdownMenuSeparator />
          {others.length > 0 && (
            <DropdownMenuGroup aria-label={t('profiles.menu.others')}>
              <DropdownMenuLabel>{t('profiles.menu.others')}</DropdownMenuLabel>
              {others.map((profile) => (
                <DropdownMenuItem
                  key={profile.id ?? 'default'}
                  aria-label={t('profiles.menu.open', { name: profile.name })}
                  aria-description={profile.running ? t('profiles.menu.running') : undefined}
                  onSelect={() => void open(profile.id)}
                >
                  <ProfileAvatar profile={profile} size="xs" />
                  {profile.name}
                  {profile.running && <small className={styles.hint}>{t('profiles.menu.running')}</small>}
                </DropdownMenuItem>
              ))}
            </DropdownMenuGroup>
          )}
          {openThere &&
            hosts.map(({ id: hostId, machine, profiles: there }) => (
              <DropdownMenuGroup key={hostId} aria-label={t('profiles.hosts.heading', { machine })}>
                <DropdownMenuLabel>{t('profiles.hosts.heading', { machine })}</DropdownMenuLabel>
                {there.map(({ id, name, color }) => {
                  const shown = name ?? t('remote.profiles.unnamed')
                  return (
                    <DropdownMenuItem
                      key={id}
                      aria-label={t('profiles.hosts.openLabel', { name: shown, machine })}
                      onSelect={() => void openThere({ hostId, serverId: id, name: shown, machine })}
                    >
                      <ProfileAvatar profile={{ color, initial: initialOf(shown) }} size="xs" />
                      {shown}
                    </DropdownMenuItem>
                  )
                })}
              </DropdownMenuGroup>
            ))}
          <DropdownMenuSeparator />
          <DropdownMenuItem
            handsOffFocus
            onSelect={() => void openSettingsPlace(router, { href: '/settings/profiles' })}
          >
            <Settings aria-hidden className={iconClass()} />
            {t('profiles.menu.manage')}
          </DropdownMenuItem>
          <DropdownMenuItem handsOffFocus onSelect={() => setAdding(true)}>
            <Plus aria-hidden className={iconClass()} />
            {t('profiles.menu.add')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <Suspense>
        {isAdding && AddProfile && <AddProfile via="command" state={state} onClose={() => setAdding(false)} />}
      </Suspense>
    </>
  )
}

export default { side: 'end', order: 95, Component: ProfileMenu } satisfies TopBarSlot
