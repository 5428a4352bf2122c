import { createApprovalTools } from '#backend/tools/server/approval-tools.ts'
import type { ToolFamily } from '#backend/tools/server/tool.ts'
import type { BackendServices, ServiceContext } from '../services.ts'
import { createContentFamilies, createOutwardFamilies, createSetupFamilies } from './other-families.ts'
import { createTaskFamilies } from './task-families.ts'

/**
 * Every family of workspace tools, each with the ports that it needs. This module and all that it imports load with the
 * first call of a tool or the first approval, so none of it lies on the start's path.
 *
 * To add a family, write `createNAMETools(ports): ToolFamily` under `tools/`, build its ports from the services in a file
 * beside this one, and name it here.
 */
export function createToolFamilies(context: Pick<ServiceContext, 'channel'>, services: BackendServices): ToolFamily[] {
  return [
    ...createTaskFamilies(services),
    ...createContentFamilies(services),
    ...createSetupFamilies(context, services),
    ...createOutwardFamilies(services),
    createApprovalTools(services.approvals),
  ]
}
