/** Pages tell these errors by their names. */
class ProfileError extends Error {
  /** Null for the default profile. */
  readonly profileId: string | null

  /**
   * The id is kept beside the message, whose text doesn't name the profile.
   */
  constructor(profileId: string | null, message: string) {
    super(message)
    this.profileId = profileId
  }
}

export class ProfileNotFoundError extends ProfileError {
  /**
   * Without this field the name would be the inherited 'Error', and pages couldn't tell the
   * classes apart.
   */
  override readonly name = 'ProfileNotFoundError'

  constructor(profileId: string | null) {
    super(profileId, 'This profile no longer exists')
  }
}

export class ProfileStillRunningError extends ProfileError {
  override readonly name = 'ProfileStillRunningError'

  /**
   * Takes no null, unlike `ProfileNotFoundError`.
   */
  constructor(profileId: string) {
    super(profileId, 'The profile is still running. Quit it and try again.')
  }
}

export class ProfileDeleteUnconfirmedError extends ProfileError {
  override readonly name = 'ProfileDeleteUnconfirmedError'

  constructor(profileId: string) {
    super(profileId, 'The default profile did not confirm that the profile was deleted')
  }
}

/**
 * Carries no profile id, since it is also thrown when a remote page sent a malformed one, and when
 * removal from another machine is declined.
 */
export class RemoteProfileDeleteDeclinedError extends Error {
  override readonly name = 'RemoteProfileDeleteDeclinedError'

  constructor() {
    super('The profile was not deleted')
  }
}

export class ProfileNameTakenError extends Error {
  override readonly name = 'ProfileNameTakenError'

  constructor() {
    super('Another profile has this name')
  }
}
