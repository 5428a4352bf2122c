import type { OrderAnchor } from '#common/tasks/organising.ts'

/** The look of a profile. Its colour is one of those that groups of tasks have. */
export interface ProfileLook {
  name: string
  color: string | null
  /** Whether the profile's windows are tinted in its colour. */
  tint: boolean
}

/**
 * A profile other than the default one. It has its own data folder and runs in its own instance. Times are in
 * milliseconds.
 */
export interface ProfileRecord extends ProfileLook {
  id: string
  /** The name of the profile's folders in the person's home folder. No other profile has it. */
  folderName: string
  /** The profile from which the settings were copied. */
  copiedFrom: string | null
  createdAt: number
  lastUsedAt: number
  /**
   * The id of the server that the profile uses on other machines. When it is absent, the profile uses its own server
   * there, which has the profile's id.
   */
  serverId?: string
  /** When the name or colour last changed. */
  updatedAt?: number
}

/** The default profile. Its name is null until the person gives it one. */
export interface DefaultProfile extends Omit<ProfileLook, 'name'> {
  name: string | null
}

/** The profiles of this computer, as pages and the tray see them. */
export interface ProfilesSnapshot {
  /** The profile of the instance that answers; null for the default one. */
  current: string | null
  defaultProfile: DefaultProfile
  /** All other profiles, in the person's order. */
  entries: readonly ProfileRecord[]
  /** The profiles that run now. */
  running: readonly string[]
  serverCleanups: readonly { id: string; machine: string }[]
  hostProfiles: readonly HostProfiles[]
}

/** The profiles on another machine that a person may open here. */
export interface HostProfiles {
  id: string
  machine: string
  seenAt: number
  profiles: readonly OfferableHostProfile[]
}

export interface OfferableHostProfile {
  id: string
  name: string | null
  color: string | null
  lastConnectedAt: number | null
  /** The address of the account with which the profile's server is signed in. */
  serverAccountEmail: string | null
}

export interface NewProfile {
  name: string
  color: string | null
  from: { kind: 'copy'; profileId: string | null } | { kind: 'empty' }
}

export interface HostChoice extends Pick<HostProfiles, 'machine' | 'profiles'> {
  hostId: string
}

/** An account with which profiles of this computer are signed in. */
export interface LocalAccount {
  accountId: string
  email: string
  profiles: readonly string[]
  /** The first of these profiles; null for the default profile. */
  sourceProfileId: string | null
  /** Whether the server in question is signed in with this account, too. */
  onServer: boolean
}

/** An account, and the profile of this computer from which another profile takes over the sign-in. */
export interface TakenSignIn {
  accountId: string
  /** The profile from which the sign-in is taken; null for the default profile. */
  profileId: string | null
}

export type HostRemoval =
  | { status: 'removed' }
  | { status: 'in-use'; sessions: number; clients: number; localProfile: string | null }
  | { status: 'failed'; message: string }

/** The member `profiles` of the host bridge. A profile id of null means the default profile. */
export interface HostProfilesBridge {
  state(): Promise<ProfilesSnapshot>
  onChanged?(listener: (state: ProfilesSnapshot) => void): () => void
  open?(profileId: string | null): Promise<void>
  create?(profile: NewProfile): Promise<ProfileRecord>
  update?(profileId: string | null, patch: Partial<ProfileLook>): Promise<void>
  reorder?(profileId: string, anchor: OrderAnchor): Promise<void>
  delete?(profileId: string, options?: { deleteFolders?: boolean }): Promise<void>
  /** Opens a profile of another machine. Without a sign-in, the person signs in there. */
  openHostProfile?: (hostId: string, serverId: string, options?: { signIn?: TakenSignIn }) => Promise<unknown>
  localAccounts?(hostId: string, serverId: string): Promise<readonly LocalAccount[]>
  hostChoice?: (connectionId: string) => Promise<HostChoice | null>
  useHostProfile?(profileId: string, hostId: string, serverId: string): Promise<void>
  retryServerCleanup?(id: string): Promise<void>
  forgetServerCleanup?(id: string): Promise<void>
  removeFromHost?(hostId: string, serverId: string, options?: { force?: boolean }): Promise<HostRemoval>
}
