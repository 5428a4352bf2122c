import {
  isValidElement,
  lazy,
  Suspense,
  useEffect,
  useSyncExternalStore,
  type ComponentType,
  type ReactNode,
} from 'react'
import { ListenerSet } from '../client/event-hub.ts'
import { describeValue } from '../diagnostics/error-chain.ts'
import { logFailure, pageLog } from '../diagnostics/page-log.ts'

/** `failed`: no attempt to load the module has succeeded yet. */
export type Residency = 'pending' | 'resident' | 'failed'

/** A component whose code is loaded when it is first needed, or ahead of that. */
export interface LazyModule<Props extends object> {
  (props: Props): ReactNode
  /** `waiting`: somebody needs it now. */
  preload(options?: { waiting?: boolean }): Promise<void>
  residency: () => Residency
  subscribeResidency: (listener: () => void) => () => void
}

/** React asks for a failed component once more before it gives up; a later attempt loads it anew. */
const forgetFailureAfterMs = 1000

/** `trackLazyResidency(() => import('./session-view.tsx'), 'SessionView')` */
export function trackLazyResidency<Name extends string, Props extends object>(
  importModule: () => Promise<{ [Export in Name]: ComponentType<Props> }>,
  exportName: Name,
  /** In the log. */
  name: string = exportName,
): LazyModule<Props> {
  const changes = new ListenerSet<void>((err) =>
    pageLog('startup', 'lazy residency listener failed', { name, message: describeValue(err) }, 'warn'),
  )
  const loads: Partial<Record<'warm' | 'waiting', Promise<ComponentType<Props>>>> = {}
  let component: ComponentType<Props> | undefined
  let residency: Residency = 'pending'
  let wasWaitedFor = false
  let Pending = createPending()

  function enter(next: Residency) {
    if (residency === next) return
    residency = next
    changes.call()
  }

  async function load(waiting: boolean): Promise<ComponentType<Props>> {
    wasWaitedFor ||= waiting
    const startedAt = performance.now()
    try {
      const module = (await importModule()) as Awaited<ReturnType<typeof importModule>> | undefined
      // The page is about to be loaded anew, see `installStalePageReload`.
      if (!module) return await new Promise<never>(() => {})
      const loaded = module[exportName]
      if (!component) {
        const durMs = Math.round((performance.now() - startedAt) * 10) / 10
        pageLog('startup', 'lazy chunk loaded', { name, preloaded: !wasWaitedFor, waited: wasWaitedFor, durMs })
      }
      component ??= loaded
      enter('resident')
      return component
    } catch (err) {
      if (!component) enter('failed')
      throw err
    }
  }

  function loadOnce(kind: 'warm' | 'waiting') {
    return (loads[kind] ??= load(kind === 'waiting').finally(() => delete loads[kind]))
  }

  function createPending() {
    return lazy(async () => {
      try {
        return { default: await loadOnce('waiting') }
      } catch (err) {
        setTimeout(() => (Pending = createPending()), forgetFailureAfterMs)
        throw err
      }
    })
  }

  function TrackedModule(props: Props) {
    const Component = (component ?? Pending) as ComponentType<Props>
    return <Component {...props} />
  }

  return Object.assign(TrackedModule, {
    async preload({ waiting = false } = {}) {
      if (!component) await loadOnce(waiting ? 'waiting' : 'warm')
    },
    residency: () => residency,
    subscribeResidency: changes.add,
  })
}

const isTracked = (type: unknown): type is LazyModule<object> =>
  typeof type === 'function' && 'subscribeResidency' in type
const alwaysResident = { subscribe: () => () => {}, read: () => 'resident' as const }

/** Shows `fallback` until the code of its child is there. The child is not built before, so nothing of it runs twice. */
export function ResidencyFallback({ fallback, children }: { fallback: ReactNode; children: ReactNode }) {
  const type = isValidElement(children) ? children.type : undefined
  const tracked = isTracked(type) ? type : undefined
  const residency = useSyncExternalStore(
    tracked?.subscribeResidency ?? alwaysResident.subscribe,
    tracked?.residency ?? alwaysResident.read,
  )
  useEffect(() => {
    if (tracked?.residency() === 'pending') logFailure('loading a part of the page', tracked.preload({ waiting: true }))
  }, [tracked])
  return residency === 'pending' ? fallback : <Suspense fallback={fallback}>{children}</Suspense>
}

/**
 * A component that leaves its place empty until its code is there. Without that, the whole page around it would vanish
 * for as long. `late(() => import('./share-task-dialog.tsx'), 'ShareTaskDialog')`
 */
export function late<Name extends string, Props extends object>(
  importModule: () => Promise<{ [Export in Name]: ComponentType<Props> }>,
  exportName: Name,
): (props: Props) => ReactNode {
  const Module: LazyModule<Props> = trackLazyResidency(importModule, exportName)
  return function LateModule(props: Props) {
    return (
      <ResidencyFallback fallback={null}>
        <Module {...props} />
      </ResidencyFallback>
    )
  }
}
