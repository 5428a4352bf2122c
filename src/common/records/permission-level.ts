/** How freely an agent may act, from reading only to everything without asking. */
export const permissionLevels = ['plan', 'ask', 'edit', 'auto', 'full'] as const
export type PermissionLevel = (typeof permissionLevels)[number]

/** A higher rank means more freedom. */
export function permissionRank(level: PermissionLevel): number {
  return permissionLevels.indexOf(level)
}

export function parsePermissionLevel(value: unknown): PermissionLevel | null {
  return permissionLevels.find((level) => level === value) ?? null
}
