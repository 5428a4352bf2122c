import type { OrderAnchor } from '#common/tasks/organising.ts'

/** How a profile looks. The colour is one of those that groups of tasks have. */
export interface ProfileLook {
  name: string
  color: string | null
  /** Whether its windows wear the colour. */
  tint: boolean
}

/** A profile other than the default one: a data folder of its own, in an instance of its own. Times are milliseconds. */
export interface ProfileRecord extends ProfileLook {
  id: string
  /** Names its folders in the person's home folder; no other profile has it. */
  folderName: string
  /** The profile whose settings it began with. */
  copiedFrom: string | null
  createdAt: number
  lastUsedAt: number
  /** The server on other machines that it uses in place of its own, which has the profile's id. */
  serverId?: string
  /** When name or colour last changed. */
  updatedAt?: number
}

/** The name is null until the person gives one. */
export interface DefaultProfile extends Omit<ProfileLook, 'name'> {
  name: string | null
}

/** The profiles of this computer, as pages and the tray see them. */
export interface ProfilesSnapshot {
  /** The profile of the instance that tells; null for the default one. */
  current: string | null
  defaultProfile: DefaultProfile
  /** All others, in the person's order. */
  entries: readonly ProfileRecord[]
  /** Which of them run now. */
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
  /** Of the account that its server is signed in with. */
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

/** An account that profiles of this computer are signed in with. */
export interface LocalAccount {
  accountId: string
  email: string
  profiles: readonly string[]
  /** The first of them; null for the default profile. */
  sourceProfileId: string | null
  /** The server in question is signed in with it, too. */
  onServer: boolean
}

/** An account, and the profile of this computer whose sign-in with it another one takes over. */
export interface TakenSignIn {
  accountId: string
  /** Null for the default profile. */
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
  /** Without a sign-in, the person signs in there. */
  openHostProfile?: (hostId: string, serverId: string, options?: { signIn?: TakenSignIn }) => Promise<unknown>
  localAccounts?(hostId: string, serverId: string): Promise<readonly LocalAccount[]>
  hostChoice?: (connectionId: string) => Promise<HostChoice | null>
  useHostProfile?(profileId: string, hostId: string, serverId: string): Promise<void>
  retryServerCleanup?(id: string): Promise<void>
  forgetServerCleanup?(id: string): Promise<void>
  removeFromHost?(hostId: string, serverId: string, options?: { force?: boolean }): Promise<HostRemoval>
}
