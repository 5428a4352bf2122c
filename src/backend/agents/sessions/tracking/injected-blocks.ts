import { isRecord, type JsonRecord } from '#common/json/read.ts'

/** What can stand in front of a prompt, in the order in which the agent reads it. */
export const injectedBlockKeys = ['sharedContext', 'taskResources', 'sourceSession', 'panelLocation', 'inbox'] as const
export type InjectedBlockKey = (typeof injectedBlockKeys)[number]

/**
 * What each source needs to know again once the prompt was handed over, by the key of its block. Stored with the
 * prompt, as JSON.
 */
export type InjectedReceipts = Partial<Record<InjectedBlockKey, unknown>>

export interface CommitOptions {
  /** Whether to remember what the agent was told. */
  mark?: boolean
  /** Whether to announce it. */
  report?: boolean
  /** Resolves with false when the agent never got the prompt; absent when it has it already. */
  written?: Promise<boolean>
}

/** Offers one kind of block. `Prompt` is what the source looks at to decide whether one is due. */
export interface InjectedBlockSource<Prompt, Receipt = unknown> {
  key: InjectedBlockKey
  offer(prompt: Prompt): { block: string; receipt: Receipt } | null | undefined
  /** Called when the prompt was handed to the agent. The result runs after all sources have committed. */
  commit(receipt: Receipt, options: CommitOptions): (() => void) | void
}

export interface InjectedOffer {
  blocks: Partial<Record<InjectedBlockKey, string>>
  receipts: InjectedReceipts
}

/** The sources of what a session's prompts carry besides the user's text. */
export class InjectedBlockRegistry<Prompt> {
  readonly #sources: readonly InjectedBlockSource<Prompt>[]

  constructor(sources: readonly InjectedBlockSource<Prompt>[]) {
    this.#sources = injectedBlockKeys.flatMap((key) => sources.filter((source) => source.key === key))
  }

  offer(prompt: Prompt, skippedKeys: readonly InjectedBlockKey[] = []): InjectedOffer {
    const offered: InjectedOffer = { blocks: {}, receipts: {} }
    for (const source of this.#sources) {
      const offer = skippedKeys.includes(source.key) ? null : source.offer(prompt)
      if (!offer) continue
      offered.blocks[source.key] = offer.block
      offered.receipts[source.key] = offer.receipt
    }
    return offered
  }

  /** Commits what a prompt has carried. The result runs what is left to do after the delivery. */
  commit(receipts: InjectedReceipts | undefined, options: CommitOptions = {}): () => void {
    const followUps = this.#sources.flatMap((source) => {
      const receipt = receipts?.[source.key]
      return receipt === undefined ? [] : (source.commit(receipt, options) ?? [])
    })
    return () => {
      for (const followUp of followUps) followUp()
    }
  }
}

export interface InjectedRequest {
  prompt: unknown
  injected: InjectedReceipts
}

/**
 * Reads a stored prompt request. Older ones carry what was injected beside the prompt instead of under `injected`.
 * @uncalled
 */
export function normalizeInjectedRequest(request: JsonRecord): InjectedRequest {
  const { prompt, injected } = request
  if (isRecord(injected)) {
    const { inbox, ...others } = injected
    return { prompt, injected: isRecord(inbox) ? { ...others, inbox } : others }
  }
  // The old form says only that there was an inbox block, not how far it told the agent of its inbox.
  const told = injectedBlockKeys.filter((key) => key !== 'inbox' && request[key] != null && request[key] !== false)
  return { prompt, injected: Object.fromEntries(told.map((key) => [key, request[key]])) }
}
