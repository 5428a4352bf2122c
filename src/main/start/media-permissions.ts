import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { localOrigin, type PagePermission, type Session } from '#platform/shell.ts'

/** What our own pages use. Everything else is nobody's: a page of ours that asked for it would be a surprise. */
const usedByPages: ReadonlySet<PagePermission> = new Set([
  'microphone',
  'speaker-selection',
  'notifications',
  'clipboard-read',
  'clipboard-write',
  'local-fonts',
])

const mediaTypes: Partial<Record<PagePermission, string[]>> = { microphone: ['audio'], camera: ['video'] }

/** Whoever works on another machine speaks to it and hears it here. */
const usedByConnections: ReadonlySet<PagePermission> = new Set(['microphone', 'speaker-selection'])

/**
 * Says what pages may use of the machine: ours what they need, those of a machine that a window is connected to the
 * person's voice, and strangers nothing.
 */
export function installMediaPermissionPolicy(
  session: Pick<Session, 'onPermissionCheck'>,
  isConnected: (origin: string) => boolean,
  logger: ScopedLogger,
): void {
  session.onPermissionCheck((permission, origin) => {
    const used = origin === localOrigin ? usedByPages : usedByConnections
    const allowed = used.has(permission) && (origin === localOrigin || isConnected(origin))
    const types = mediaTypes[permission]
    if (types) logger.debug('media permission check', { permission: 'media', mediaTypes: types, allowed })
    else if (!allowed) logger.debug('denied permission check', { permission, mediaTypes: [] })
    return allowed
  })
}
