const profileIdPattern = /^[a-z\d]{10}$/

/** Profiles of this computer and of servers on others have ids of the same form, which are safe as names of folders. */
export const isProfileId = (value: unknown): value is string =>
  typeof value === 'string' && profileIdPattern.test(value)
