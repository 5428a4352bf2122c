/*
 * Answers whether the runtime check of orbiterInstallation passes, and gives the reason only when
 * it does not. The check is asked for on each request.
 */
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '../handler-sets.ts'

export const createOrbiterAvailabilityHandlers = ({
  orbiterInstallation,
}: Pick<BackendServices, 'orbiterInstallation'>) =>
  ({
    async getOrbiterAvailability() {
      const check = await orbiterInstallation.checkRuntime()
      return check.ok ? { available: true } : { available: false, reason: check.reason }
    },
  }) satisfies HandlerSet<'agent'>
