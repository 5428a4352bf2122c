import { randomUUID } from 'node:crypto'
import type {
  TerminalAttachRequest,
  TerminalCapabilities,
  TerminalViewBinding,
  TerminalViewRef,
} from '#common/terminal/views.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { timerDelay } from '#backend/foundation/processes/sleep.ts'
import { ActionProducer } from './action-producer.ts'
import type { ConnectionContext, ViewedTerminal } from './terminal.ts'
import { leaseInvalid, processReplaced, TerminalViewError } from './view-error.ts'

export interface TerminalViewRecord {
  binding: TerminalViewBinding
  readonly principal: string
  /** The connection; absent while the view is parked, and until it is first served. */
  connectionId?: string
  /** Whether the view ends with its connection, and isn't parked. */
  lifecycleBound: boolean
  /** When the lease ends, in milliseconds. */
  deadline: number
  /** Whether the view was served and shows the terminal. */
  hydrated: boolean
  /** Whether the view answers programs' questions to their terminal. */
  answering: boolean
  hidden: boolean
  readonly producer: ActionProducer
  /** The number of its last claim of the terminal's size. */
  geometrySeq: number
  appliedSize?: { cols: number; rows: number }
}

export const viewLimits = {
  leaseMs: 90_000,
  viewIdLength: 128,
  /** How many views of one terminal a connection may have. */
  perConnection: 8,
  perTerminal: 64,
} as const

/** All views by terminal and id, each with its lease. */
export class ViewRegistry {
  readonly #leaseMs: number
  readonly #now: () => number
  readonly #getTerminal: (terminalId: string) => ViewedTerminal | undefined
  /** Called after views were removed because their leases had ended. */
  readonly #onExpired: (terminalId: string) => void
  readonly #views = new Map<string, Map<string, TerminalViewRecord>>()
  #expiry: NodeJS.Timeout | undefined

  constructor({
    leaseMs = viewLimits.leaseMs,
    now = Date.now,
    getTerminal,
    onExpired,
  }: {
    leaseMs?: number
    now?: () => number
    getTerminal: (terminalId: string) => ViewedTerminal | undefined
    onExpired: (terminalId: string) => void
  }) {
    this.#leaseMs = leaseMs
    this.#now = now
    this.#getTerminal = getTerminal
    this.#onExpired = onExpired
  }

  get terminalIds(): string[] {
    return [...this.#views.keys()]
  }

  viewsOf(terminalId: string): TerminalViewRecord[] {
    return [...(this.#views.get(terminalId)?.values() ?? [])]
  }

  find(terminalId: string, viewId: string | undefined): TerminalViewRecord | undefined {
    return viewId === undefined ? undefined : this.#views.get(terminalId)?.get(viewId)
  }

  /** Whether the view is still registered under its id. */
  isRegistered(view: TerminalViewRecord): boolean {
    return this.find(view.binding.terminalId, view.binding.viewId) === view && !this.#hasLapsed(view)
  }

  /** The view that sends actions under this producer id; undefined once no view does. */
  findProducer(terminalId: string, producerId: string): TerminalViewRecord | undefined {
    return this.viewsOf(terminalId).find((view) => view.binding.producerId === producerId && !this.#hasLapsed(view))
  }

  /** Finds the view that an attach resumes, or creates one. */
  resolveAttachView(
    terminal: ViewedTerminal,
    { viewId, resumeToken }: TerminalAttachRequest,
    context: ConnectionContext,
  ): { view: TerminalViewRecord; isNew: boolean } {
    assertConnection(context)
    if (typeof viewId !== 'string' || viewId === '' || viewId.length > viewLimits.viewIdLength) {
      throw invalidRequest('Terminal view id is required')
    }
    const known = this.find(terminal.id, viewId)
    if (known && known.principal !== context.principal) throw invalidRequest('Terminal view id is already in use')
    if (known && !this.#hasLapsed(known) && known.binding.incarnation === terminal.incarnation) {
      if (resumeToken === known.binding.lease) return { view: known, isNew: false }
      throw new TerminalViewError('lease-invalid', 'Terminal view resume token does not match')
    }
    if (known) this.remove(known)
    const view = this.createView(terminal, viewId, context)
    view.deadline = this.#now() + this.#leaseMs
    this.scheduleExpiry()
    return { view, isNew: true }
  }

  createView(terminal: ViewedTerminal, viewId: string, context: ConnectionContext): TerminalViewRecord {
    assertConnection(context)
    for (const view of this.viewsOf(terminal.id)) if (this.#hasLapsed(view)) this.remove(view)
    const own = this.viewsOf(terminal.id).filter((view) => view.connectionId === context.connectionId)
    if (own.length >= viewLimits.perConnection) {
      // Whoever stopped renewing has forgotten the view.
      const stale = own.find((view) => view.deadline <= this.#now())
      if (!stale) throw new TerminalViewError('view-limit', 'Too many open views for this connection')
      this.remove(stale)
    } else if (this.viewsOf(terminal.id).length >= viewLimits.perTerminal) {
      throw new TerminalViewError('view-limit', 'Too many open views for this terminal')
    }
    const view: TerminalViewRecord = {
      binding: {
        terminalId: terminal.id,
        incarnation: terminal.incarnation,
        viewId,
        lease: randomUUID(),
        producerId: randomUUID(),
        capabilities: capabilitiesOf(terminal),
        expiresAt: 0,
      },
      principal: context.principal,
      lifecycleBound: false,
      deadline: 0,
      hydrated: false,
      answering: false,
      hidden: false,
      producer: new ActionProducer(),
      geometrySeq: 0,
    }
    const views = this.#views.get(terminal.id) ?? new Map<string, TerminalViewRecord>()
    this.#views.set(terminal.id, views.set(viewId, view))
    return view
  }

  /** Binds a view to the connection over which it is served. */
  bind(view: TerminalViewRecord, { connectionId, lifecycleBound = false }: ConnectionContext): TerminalViewBinding {
    if (connectionId !== undefined) view.connectionId = connectionId
    view.lifecycleBound = lifecycleBound
    return this.renew(view)
  }

  renew(view: TerminalViewRecord): TerminalViewBinding {
    view.deadline = this.#now() + this.#leaseMs
    const terminal = this.#getTerminal(view.binding.terminalId)
    const capabilities = terminal ? capabilitiesOf(terminal) : view.binding.capabilities
    view.binding = { ...view.binding, capabilities, expiresAt: view.deadline }
    return view.binding
  }

  /** The live view that a page names. With `isBound`, the request must come over the view's own connection. */
  requireView(
    { terminalId, viewId, lease, incarnation }: TerminalViewRef,
    { connectionId, principal }: ConnectionContext,
    isBound: boolean,
  ): TerminalViewRecord {
    const view = this.find(terminalId, viewId)
    if (!view || view.binding.lease !== lease || view.principal !== principal || this.#hasLapsed(view)) {
      throw leaseInvalid()
    }
    const current = this.#getTerminal(terminalId)?.incarnation
    if (current !== view.binding.incarnation || current !== incarnation) throw processReplaced()
    if (!isBound) return view
    if (view.connectionId === undefined) throw new TerminalViewError('not-bound', 'Terminal view is not bound')
    if (view.connectionId === connectionId) return view
    throw new TerminalViewError('not-bound', 'Terminal view belongs to another connection')
  }

  remove(view: TerminalViewRecord): void {
    const { terminalId, viewId } = view.binding
    if (this.find(terminalId, viewId) !== view) return
    const views = this.#views.get(terminalId)
    views?.delete(viewId)
    if (views?.size === 0) this.#views.delete(terminalId)
  }

  /** Keeps a view whose connection is gone, so that it can be resumed until its lease ends. */
  park(view: TerminalViewRecord): void {
    delete view.connectionId
    view.answering = false
    view.deadline = Math.max(view.deadline, this.#now() + this.#leaseMs)
  }

  /** Sets the one timer for all parked views. A view with a connection ends with that. */
  scheduleExpiry(): void {
    clearTimeout(this.#expiry)
    const deadlines = this.#parked().map(({ deadline }) => deadline)
    if (deadlines.length === 0) return
    const delay = Math.max(0, Math.min(...deadlines) - this.#now())
    this.#expiry = setTimeout(() => this.#expire(), timerDelay(delay)).unref()
  }

  dispose(): void {
    clearTimeout(this.#expiry)
    this.#views.clear()
  }

  #expire(): void {
    const lapsed = this.#parked().filter((view) => this.#hasLapsed(view))
    for (const view of lapsed) this.remove(view)
    for (const terminalId of new Set(lapsed.map(({ binding }) => binding.terminalId))) this.#onExpired(terminalId)
    this.scheduleExpiry()
  }

  #parked(): TerminalViewRecord[] {
    return this.terminalIds.flatMap((id) => this.viewsOf(id)).filter((view) => view.connectionId === undefined)
  }

  #hasLapsed(view: TerminalViewRecord): boolean {
    return view.connectionId === undefined && view.deadline <= this.#now()
  }
}

function assertConnection({ connectionId }: ConnectionContext): void {
  if (connectionId) return
  throw new TerminalViewError('no-connection', 'Terminal view binding requires a connection')
}

function capabilitiesOf({ supportsOrderedActions }: ViewedTerminal): TerminalCapabilities {
  return {
    orderedActions: supportsOrderedActions === true,
    ...(supportsOrderedActions === undefined && { orderedActionsUnknown: true }),
    sequencedReplay: true,
    viewLeases: true,
  }
}
