/*
 * Wires the profile services to the desktop. One options object feeds both services, and the host
 * service also builds on the profile service, so that one is created first. Pages reach them
 * through the offered channels, which are given the confirmation dialogs defined here for remote
 * requests. Every profile change goes out to all windows, and the returned runner carries out
 * commands with the same two services.
 */
import { homedir } from 'node:os'
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { showsRemotePage } from '../windows/outside-addresses.ts'
import { createHostProfileService } from './hosts/host-profiles.ts'
import type { HostServers } from './hosts/host-servers.ts'
import { reachInstance } from './instances.ts'
import { buildLauncherArgs } from './launcher-command.ts'
import { createHostProfileChannels, createProfileChannels } from './profile-channels.ts'
import { profileDataFolder } from './profile-folders.ts'
import { createProfileService, type ServiceOptions } from './profile-service.ts'
import { createCommandRunner, type CommandRunner } from './run-command.ts'
import { signOutQmSession } from './qm-session.ts'
import { publishWindows } from './shown-windows.ts'

/** Offers the profiles of this computer to pages, and answers how to carry out what other instances ask of this one. */
export function installProfiles(desktop: DesktopContext, servers: HostServers): CommandRunner {
  const { shell, windows, profiles, quitting, translate, offer, afterStart } = desktop
  const { root, current } = profiles
  const logger = desktop.logger.child('profiles')

  const options: ServiceOptions = {
    profiles,
    showMain: () => windows.showMain(),
    // Goes to the instance on the data folder for a null profile, and starts one if none takes the
    // arguments. `buildLauncherArgs` writes the profile switch from its second argument rather
    // than from the command, so an `open` has to hand over its id separately; other kinds ignore
    // it.
    sendToCoordinator: (command) =>
      reachInstance(
        profileDataFolder(root, null),
        buildLauncherArgs(command, command.kind === 'open' ? command.profileId : null),
      ),
    finishFirst: quitting.finishFirst,
    signOutQm: (profileId) => signOutQmSession(profileId, logger),
    trash: (...things) => shell.open.trash(...things),
    servers,
    // Looked up at each call instead of once, so the name follows the translation in force at that
    // moment.
    defaultName: () => translate()('profiles.defaultName'),
    home: homedir(),
    version: shell.app.version,
    now: Date.now,
    logger,
  }
  const service = createProfileService(options)
  const hosts = createHostProfileService(options, service)
  offer(createProfileChannels({ service, showsRemotePage, confirmRemoteDelete }))
  offer(createHostProfileChannels({ hosts, showsRemotePage, confirmRemoteRemoval }))
  // The others need it to the end: only this instance can open and delete profiles.
  const staysForOthers = () => profiles.isDefaultProfile && profiles.snapshot().running.some((id) => id !== current)
  // Passed as a function because the answer changes as other instances start and end;
  // `keepAliveChanged` below asks for a new look after each change.
  quitting.keepAlive(staysForOthers)
  publishWindows(desktop, staysForOthers)

  async function confirmRemoteDelete(window: ShellWindow, profileId: string, deleteFolders: boolean): Promise<boolean> {
    const t = translate()
    const { entries, hostProfiles } = profiles.snapshot()
    // A profile that has left the snapshot is named by its id, so the question can still be asked.
    const name = entries.find(({ id }) => id === profileId)?.name ?? profileId
    const detail = [t('profiles.remoteDelete.detail')]
    if (deleteFolders) detail.push(t('profiles.remoteDelete.folders'))
    if (deleteFolders && hostProfiles.length > 0) detail.push(t('profiles.deleteServers'))
    return confirmDelete(window, t('profiles.remoteDelete.message', { name }), detail.join(' '))
  }

  function confirmRemoteRemoval(window: ShellWindow, hostId: string, serverId: string): Promise<boolean> {
    const t = translate()
    // Looks in the snapshot, where a machine is found by `id`. If the machine or the profile is no
    // longer listed, the host id and a general label stand in.
    const host = profiles.snapshot().hostProfiles.find(({ id }) => id === hostId)
    const machine = host?.machine ?? hostId
    const name = host?.profiles.find(({ id }) => id === serverId)?.name ?? t('remote.profiles.unnamed')
    const question = t('profiles.hosts.removeQuestion', { name, machine })
    return confirmDelete(window, question, t('profiles.hosts.removeNote', { machine }))
  }

  async function confirmDelete(window: ShellWindow, message: string, detail: string): Promise<boolean> {
    const t = translate()
    const answer = await shell.dialog.message(window, {
      type: 'warning',
      title: 'Orvane',
      message,
      detail,
      buttons: [t('profiles.remoteDelete.confirm'), t('common.cancel')],
      defaultId: 1,
      cancelId: 1,
    })
    // Only button 0, the confirming one, counts as a yes. Default and cancel both point at button
    // 1, so deleting takes a deliberate choice.
    return answer === 0
  }

  profiles.onChanged((snapshot) => {
    for (const { page } of shell.windows()) page.send(windowEvents.profilesChanged, snapshot)
    quitting.keepAliveChanged()
  })
  // Starts to watch.
  void afterStart.then(() => profiles.snapshot())
  shell.app.onExit(async () => profiles.dispose())
  return createCommandRunner(desktop, { service, hosts })
}
