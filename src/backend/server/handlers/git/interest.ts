/*
 * Builds the handler sets for the 'git' and 'app' groups: list arguments and attendance reports
 * pass a zod schema first, then go to the services handed in.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { isTimeZone } from '#common/schedules/time-zones.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * Worktree and listed paths share this limit: 1000 entries pass, 1001 fail, and a single relative
 * path fails the whole array.
 */
const paths = z.array(id.refine(isAbsolute, 'The path must be absolute')).max(1000)
const declared = z.object({ leaseId: id, worktreePaths: paths, listedPaths: paths.optional() })

export const createInterestHandlers = ({
  interest,
  catalogRemotes,
}: Pick<BackendServices, 'interest' | 'catalogRemotes'>) =>
  ({
    declareInterest: checked([declared], interest.declareInterest),
    listCatalogRemotes: () => catalogRemotes.list(),
  }) satisfies HandlerSet<'git'>

export const createAttendanceHandlers = ({ attendance }: Pick<BackendServices, 'attendance'>) =>
  ({
    reportAttendance: checked([z.boolean(), z.string().optional()], (attended, reported = '') => {
      // The caller counts as desktop when the session id is strictly null; an undefined one does
      // not.
      const { callerId = '', sessionId } = currentRequestContext()
      // Browsers know new names of time zones sooner.
      const timeZone = isTimeZone(reported) ? reported : undefined
      attendance.report({ callerId, isDesktop: sessionId === null, timeZone }, attended)
    }),
  }) satisfies HandlerSet<'app'>
