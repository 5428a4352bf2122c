/*
 * Hands a function that draws `OpeningStagePanel` down through `LaunchStagesContext`, so that code
 * below can show a session's launch while the panel is loaded by a dynamic import.
 */
import type { ComponentProps, ReactNode } from 'react'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { LaunchStagesContext } from '#ui/session/terminal-mode/start/launch-stages.ts'
import { late } from '#ui/foundation/start/lazy-module.tsx'

const OpeningStagePanel = late(() => import('./opening-stage-panel.tsx'), 'OpeningStagePanel')

/**
 * Made once for the module: the context value keeps its identity, and a new render of the provider
 * doesn't make its readers render.
 */
const drawLaunchStages: ComponentProps<typeof LaunchStagesContext>['value'] = ({ session }) => (
  <OpeningStagePanel session={session} />
)

/** Shows sessions in terminals how their launch goes. */
const LaunchStages = ({ children }: { children: ReactNode }) => (
  <LaunchStagesContext value={drawLaunchStages}>{children}</LaunchStagesContext>
)

export default { order: 70, Component: LaunchStages } satisfies ProviderSlot
