/*
 * Builds the handlers for sharing a task, previewing or importing a shared one, and revoking or
 * listing shares. Requests with structured input are checked by schemas here, while share
 * references are read by `parseTaskShareReference` before the sharing service sees them.
 */
import { z } from 'zod'
import { parseTaskShareReference, shareAccesses } from '#common/sharing/share-link.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * The last rule spans two fields: public access may come with a null organization, while any other
 * access needs one.
 */
const createRequest = z
  .object({
    taskId: id,
    organizationId: orNull(z.string().regex(/^[\w-]{1,128}$/)),
    access: z.enum(shareAccesses),
    fileIds: z.array(id),
    sessionIds: z.array(id),
  })
  .refine(({ access, organizationId }) => access === 'public' || organizationId, 'Pick an organization')

/**
 * The reference stays unknown in the schema because the handler passes it to the parser, as
 * previewing and revoking do.
 */
const importRequest = z.object({ reference: z.unknown(), repoMappings: z.array(z.object({ key: id, repoId: id })) })

export const createTaskSharingHandlers = ({ taskSharing }: Pick<BackendServices, 'taskSharing'>) =>
  ({
    getTaskShareOptions: checked([id], (taskId) => taskSharing.describeTaskForShare(taskId)),
    createTaskShare: checked([createRequest], (request) => taskSharing.createShare(request)),
    // Not wrapped in `checked`, since the parser takes the raw argument and does the reading
    // itself.
    previewTaskShare: (reference) => taskSharing.previewSharedTask(parseTaskShareReference(reference)),
    importTaskShare: checked([importRequest], ({ reference, repoMappings }) =>
      taskSharing.importSharedTask({ reference: parseTaskShareReference(reference), repoMappings }),
    ),
    revokeTaskShare: (reference) => taskSharing.revokeShare(parseTaskShareReference(reference)),
    listTaskShares: () => taskSharing.listShares(),
  }) satisfies HandlerSet<'app'>
