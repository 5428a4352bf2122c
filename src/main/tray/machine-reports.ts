import type { SessionBuckets } from '#common/attention/session-buckets.ts'
import { Events } from '#platform/events.ts'

/** What windows report of the machine whose back end they show. Of several such windows, the newest report counts. */
export interface MachineReports<Report> {
  report(windowId: number, report: Report): void
  forget(windowId: number): void
  /** The window shows another machine from now on, or none. */
  bindingChanged(windowId: number, previous: string | undefined, next: string | undefined): void
  latest: () => Map<string, Report>
  subscribe(listener: () => void): () => void
}

export interface MachineReportsOptions {
  /** The machine that a window shows; undefined when its reports don't count. */
  machineOf: (windowId: number) => string | undefined
}

export function machineReports<Report>({ machineOf }: MachineReportsOptions): MachineReports<Report> {
  const events = new Events<{ changed: [] }>()
  // A report that is replaced moves to the end, so the newest of a machine comes last.
  const reports = new Map<number, Report>()

  return {
    report(windowId, report) {
      reports.delete(windowId)
      reports.set(windowId, report)
      if (machineOf(windowId) !== undefined) events.emit('changed')
    },
    forget(windowId) {
      if (reports.delete(windowId)) events.emit('changed')
    },
    bindingChanged(windowId, previous, next) {
      if (previous === next) return
      if (previous !== undefined && next !== undefined) reports.delete(windowId)
      events.emit('changed')
    },
    latest() {
      const machines = reports.entries().map(([windowId, report]) => [machineOf(windowId), report] as const)
      return new Map(machines.filter((entry): entry is [string, Report] => entry[0] !== undefined))
    },
    subscribe: (listener) => events.on('changed', listener),
  }
}

/** The sessions of one machine. */
export interface BucketSource {
  machine: string
  buckets: SessionBuckets
}

/** The sessions of other machines; of this one the main process knows them itself. */
export function remoteBucketReports(options: MachineReportsOptions) {
  const { latest, ...reports } = machineReports<SessionBuckets>(options)
  return {
    ...reports,
    sources: (): BucketSource[] => [...latest()].map(([machine, buckets]) => ({ machine, buckets })),
  }
}

export type RemoteBucketReports = ReturnType<typeof remoteBucketReports>
