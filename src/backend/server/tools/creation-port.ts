/*
 * Assembles the port through which agents create tasks and start sessions, from the launch
 * services, a family port over the database and the caller's way of describing a session.
 */
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { createFamilyPort } from '#backend/tools/family/family.ts'
import type { CreationParts } from '#backend/tools/ports/creation/creation-parts.ts'
import { createTaskCreationPort, type TaskCreationPort } from '#backend/tools/ports/creation/task-creation-port.ts'
import type { BackendServices } from '../services.ts'

export const buildTaskCreationPort = (
  { agent, db, launching, launchParts }: Pick<BackendServices, 'agent' | 'db' | 'launching' | 'launchParts'>,
  describeSession: CreationParts['describeSession'],
): TaskCreationPort =>
  createTaskCreationPort({
    ...launchParts,
    agent,
    launching,
    describeSession,
    family: createFamilyPort(db),
    // Reads the setting on each call, so presets edited later are seen without rebuilding the
    // port.
    listPresets: () => parseAgentPresets(db.getSettingParsed(agentPresetsKey)),
  })
