/** Where pages get the files of speech models. Whoever starts Orvane decides; no page and no agent can change it. */
export interface ModelSources {
  /** The public model hub. */
  hub: string
  /** The maker's file host, which keeps pinned copies. Empty: files come from the hub. */
  fileHost: string
}

export const defaultModelSources: ModelSources = { hub: 'https://huggingface.co', fileHost: '' }

/** The `meta` element of a served page that names them, when they are others than usual. */
export const modelSourcesMeta = 'orvane-model-sources'

export const writeModelSources = ({ hub, fileHost }: ModelSources): string => JSON.stringify([hub, fileHost])

/** The usual ones when the text says nothing. */
export function parseModelSources(text: string | null | undefined): ModelSources {
  if (!text) return defaultModelSources
  const [hub, fileHost] = JSON.parse(text) as [string, string]
  return { hub, fileHost }
}
