import type { IncomingMessage } from 'node:http'

/**
 * Whether the answer may be compressed with gzip. A coding that is named in the header takes precedence over the
 * wildcard.
 */
export function acceptsGzip({ headers }: Pick<IncomingMessage, 'headers'>): boolean {
  const accepted = headers['accept-encoding']
  if (!accepted) return false
  let gzip: number | undefined
  let wildcard: number | undefined
  for (const item of String(accepted).split(',')) {
    const [name = '', ...parameters] = item.split(';').map((part) => part.trim().toLowerCase())
    const quality = qualityOf(parameters)
    if (name === 'gzip' || name === 'x-gzip') gzip = Math.max(gzip ?? 0, quality)
    else if (name === '*') wildcard = quality
  }
  return (gzip ?? wildcard ?? 0) > 0
}

function qualityOf(parameters: string[]): number {
  const text = parameters.find((parameter) => parameter.startsWith('q='))?.slice(2)
  if (text === undefined) return 1
  const quality = Number(text)
  return Number.isFinite(quality) ? quality : 0
}
