interface AddPanelOptions<Created extends { id: string }> {
  /** Where the person is: any value that is another one elsewhere. */
  position: () => string
  canSelect: () => boolean
  isListed: (id: string) => boolean
  select: (id: string) => void
  create: () => Promise<Created>
  onCreated: (created: Created) => void
  onFailed: (error: Error) => void
}

export interface AddPanelRequest {
  request: () => void
  /** Creates it all the same, and leaves the person where they are. */
  cancel: () => void
  /** For every change of the list. True when the new one was selected. */
  settle: () => boolean
}

type Phase = { kind: 'idle' | 'creating' } | { kind: 'awaiting'; id: string }

/** Creates something, and leads the person to it once it is listed, unless they have gone elsewhere by then. */
export function createAddPanelRequest<Created extends { id: string }>(
  options: AddPanelOptions<Created>,
): AddPanelRequest {
  let phase: Phase = { kind: 'idle' }
  let requestedAt = ''
  let wantsIt = false

  function settle(): boolean {
    if (phase.kind !== 'awaiting') return false
    if (options.position() !== requestedAt || !options.canSelect()) wantsIt = false
    const { id } = phase
    if (!options.isListed(id)) return false
    phase = { kind: 'idle' }
    if (!wantsIt) return false
    options.select(id)
    return true
  }
  async function create(): Promise<void> {
    try {
      const created = await options.create()
      options.onCreated(created)
      phase = { kind: 'awaiting', id: created.id }
    } catch (err) {
      phase = { kind: 'idle' }
      return options.onFailed(err as Error)
    }
    settle()
  }
  return {
    settle,
    cancel: () => void (wantsIt = false),
    request() {
      requestedAt = options.position()
      wantsIt = true
      if (phase.kind !== 'idle') return
      phase = { kind: 'creating' }
      void create()
    },
  }
}
