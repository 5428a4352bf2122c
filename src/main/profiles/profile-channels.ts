/*
 * Maps channel names to handlers that check the untyped arguments of a page and hand them to a
 * service. One factory serves the profiles of this machine, the other those on other machines.
 * Where something is deleted or removed for a window that shows a remote page, a dialog comes
 * first, and a refusal throws before the service is called.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { isProfileId } from '#common/settings/profile-id.ts'
import type { Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import type { NativeChannels } from '../native/channels.ts'
import { RemoteProfileDeleteDeclinedError } from './profile-errors.ts'
import {
  optionalProfileId,
  parseAnchor,
  parseNewProfile,
  parseProfilePatch,
  parseTakenSignIn,
  requireHostId,
  requireProfileId,
} from './profile-requests.ts'
import type { HostProfileService } from './hosts/host-profiles.ts'
import type { ProfileService } from './profile-service.ts'

export interface ProfileChannelOptions {
  service: ProfileService
  /**
   * Asked anew at each deletion or removal, so the answer may change while a window lives.
   */
  showsRemotePage: (window: ShellWindow) => boolean
  /** Asks in a dialog that the page can't reach. */
  confirmRemoteDelete: (window: ShellWindow, profileId: string, deleteFolders: boolean) => Promise<boolean>
}

export function createProfileChannels({
  service,
  showsRemotePage,
  confirmRemoteDelete,
}: ProfileChannelOptions): NativeChannels {
  // Returns without a question for a window that shows no remote page. For a remote one the id
  // must be well formed before the dialog opens, so null or a malformed id counts as declined,
  // where a local page would get the answer of `optionalProfileId` or of the service.
  const confirm = async ({ window }: Page, profileId: unknown, deleteFolders: boolean) => {
    if (!showsRemotePage(window)) return
    if (!isProfileId(profileId) || !(await confirmRemoteDelete(window, profileId, deleteFolders))) {
      throw new RemoteProfileDeleteDeclinedError()
    }
  }
  return {
    'orvane:profiles:state': () => service.state(),
    'orvane:profiles:open': (_page, profileId) => service.open(optionalProfileId(profileId)),
    'orvane:profiles:create': (_page, profile) => service.create(parseNewProfile(profile)),
    'orvane:profiles:update': (_page, profileId, patch) =>
      service.update(optionalProfileId(profileId), parseProfilePatch(patch)),
    'orvane:profiles:reorder': (_page, profileId, anchor) =>
      service.reorder(requireProfileId(profileId), parseAnchor(anchor)),
    'orvane:profiles:delete': async (page, profileId, options) => {
      // Only a literal true counts: without options, or with 'true' or 1, the flag is false. It is
      // read once, so the dialog and the deletion are given the same choice.
      const deleteFolders = recordOf(options)?.deleteFolders === true
      // Has to be awaited before the deletion, which its throw prevents.
      await confirm(page, profileId, deleteFolders)
      return service.delete(optionalProfileId(profileId), { deleteFolders })
    },
  }
}

export interface HostProfileChannelOptions extends Pick<ProfileChannelOptions, 'showsRemotePage'> {
  hosts: HostProfileService
  /** Asks in a dialog that the page can't reach: one machine has no say over what lies on another. */
  confirmRemoteRemoval: (window: ShellWindow, hostId: string, serverId: string) => Promise<boolean>
}

/** What pages ask of the profiles on other machines. */
export const createHostProfileChannels = ({
  hosts,
  showsRemotePage,
  confirmRemoteRemoval,
}: HostProfileChannelOptions): NativeChannels => ({
  'orvane:profiles:open-host-profile': (_page, hostId, serverId, options) =>
    hosts.openHostProfile(requireHostId(hostId), requireProfileId(serverId), parseTakenSignIn(options)),
  'orvane:profiles:local-accounts': (_page, hostId, serverId) =>
    hosts.localAccounts(requireHostId(hostId), requireProfileId(serverId)),
  'orvane:profiles:host-choice': (_page, connectionId) => hosts.hostChoice(textOf(connectionId) ?? null),
  'orvane:profiles:use-host-profile': (_page, profileId, hostId, serverId) =>
    hosts.useHostProfile(optionalProfileId(profileId), requireHostId(hostId), requireProfileId(serverId)),
  'orvane:profiles:retry-server-cleanup': (_page, id) => hosts.retryServerCleanup(requireHostId(id)),
  'orvane:profiles:forget-server-cleanup': (_page, id) => hosts.forgetServerCleanup(requireHostId(id)),
  'orvane:profiles:remove-from-host': async ({ window }, hostId, serverId, options) => {
    // Both ids are checked before any dialog opens, and the same pair goes to the dialog and to
    // the service, so what was agreed to is what gets removed.
    const server = [requireHostId(hostId), requireProfileId(serverId)] as const
    if (showsRemotePage(window) && !(await confirmRemoteRemoval(window, ...server))) {
      throw new RemoteProfileDeleteDeclinedError()
    }
    // As with `deleteFolders`, anything but a literal true means no force.
    return hosts.removeFromHost(...server, { force: recordOf(options)?.force === true })
  },
})
