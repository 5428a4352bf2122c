import { join } from 'node:path'
import { isRecord } from '#common/json/read.ts'

/** One part of a server's build, as the build describes it. */
export interface ManifestLayer {
  id: string
  /** Whether the build has this layer. */
  present: boolean
  /** The name of the packed file, which lies beside the manifest. */
  file?: string
  /** The hash of the content. */
  key?: string
  sha256?: string
  unpackedBytes?: number
  gzBytes?: number
  fileCount?: number
  optional?: boolean
}

/** A server's build for one kind of system. */
export interface LayerManifest {
  layers: readonly ManifestLayer[]
  /** The build's id. A host notes it as installed once it has all layers. */
  buildId?: string
}

/** A layer whose packed file can be had here. */
export interface ServerLayer {
  id: string
  tarballPath: string
  gzBytes: number
  unpackedBytes?: number
  key?: string
  sha256?: string
}

const quoted = (value: unknown) => JSON.stringify(value)

export function parseManifestLayer(value: unknown): ManifestLayer {
  if (!isRecord(value) || typeof value.id !== 'string' || typeof value.present !== 'boolean')
    throw new Error('remote layer manifest has a layer entry without a string id and boolean present')
  const { id, present, optional } = value
  const take = <Name extends string, Type extends 'string' | 'number'>(names: readonly Name[], type: Type) =>
    Object.fromEntries(
      names.flatMap((name) => {
        const field = value[name]
        if (field === undefined) return []
        if (typeof field === type) return [[name, field]]
        throw new Error(
          `remote layer manifest layer ${quoted(id)} has a non-${type === 'number' ? 'numeric' : type} ${name}`,
        )
      }),
    ) as Partial<Record<Name, Type extends 'string' ? string : number>>
  return {
    id,
    present,
    ...take(['file', 'key', 'sha256'], 'string'),
    ...take(['unpackedBytes', 'gzBytes', 'fileCount'], 'number'),
    ...(typeof optional === 'boolean' && { optional }),
  }
}

export function parseLayerManifest(value: unknown): LayerManifest {
  if (!isRecord(value) || !Array.isArray(value.layers)) throw new Error('remote layer manifest has no list of layers')
  const { buildId } = value
  return {
    layers: value.layers.map(parseManifestLayer),
    ...(typeof buildId === 'string' && { buildId }),
  }
}

/**
 * Whether a layer's id or file name is harmless. They become file names here and on the host, and parts of addresses.
 */
const isSafeName = (name: string) => /^[A-Za-z\d][\w.+-]*$/.test(name) && !name.includes('..')

/** The layers of a build that can be delivered, because their files lie in the folder. */
export function presentManifestLayers({ layers }: LayerManifest, folder: string): ServerLayer[] {
  return layers.flatMap(({ id, present, file, gzBytes, unpackedBytes, key, sha256 }) => {
    if (!present || !file) return []
    if (!isSafeName(id) || !isSafeName(file))
      throw new Error(`remote layer manifest has an unsafe id/file (id=${quoted(id)}, file=${quoted(file)})`)
    if (!Number.isFinite(gzBytes))
      throw new Error(`remote layer manifest layer ${quoted(id)} has a non-numeric gzBytes`)
    return [
      {
        id,
        tarballPath: join(folder, file),
        gzBytes: gzBytes!,
        ...(unpackedBytes !== undefined && { unpackedBytes }),
        ...(key !== undefined && { key }),
        ...(sha256 !== undefined && { sha256 }),
      },
    ]
  })
}
