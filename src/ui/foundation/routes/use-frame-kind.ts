/*
 * Only the path comes from the router; `location.search` is the document's own, before the `#`.
 */
import { useRouterState } from '@tanstack/react-router'
import { frameKindOf, type FrameKind } from './window-kind.ts'

export const useFrameKind = (): FrameKind =>
  useRouterState({ select: ({ location: { pathname } }) => frameKindOf({ search: location.search, hash: pathname }) })
