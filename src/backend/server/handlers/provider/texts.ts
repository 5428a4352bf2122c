/*
 * Connects the text requests of a page to the provider actions. Autolinks, read keys and avatars
 * have their arguments checked by a schema first, while comments and images are passed on as they
 * arrive.
 */
import { z } from 'zod'
import { providerIds } from '#common/providers/provider-ids.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/**
 * Any string passes as kind here; telling branch from message is left to resolveAutolinks.
 */
const autolinkRequest = z.object({ kind: z.string(), texts: z.array(z.string()) })

/** Requests for the comments of issues, the images in them, and issue keys in branch names and messages. */
export const createProviderTextHandlers = ({ providerActions }: Pick<BackendServices, 'providerActions'>) =>
  ({
    resolveProviderAutolinks: checked([autolinkRequest], providerActions.autolinks.resolveAutolinks),
    getIssueComments: providerActions.getIssueComments,
    getIssueCommentsReadKeys: checked([z.array(z.enum(providerIds))], providerActions.getIssueCommentsReadKeys),
    getProviderImage: providerActions.images.getProviderImage,
    getProviderAvatar: checked([z.string()], providerActions.images.getProviderAvatar),
  }) satisfies HandlerSet<'provider'>
