/*
 * Hashes the files of a laid-out release, then lays out the layers of each target in temporary
 * folders and looks up every file by its digest. Content that the release already holds is only
 * pointed to; the rest is packed once, under its digest. Each target ends with a JSON file that
 * leads from a layer's paths to digests, and from digests to places in the release. The targets
 * share one table of known content, so a later one reuses what an earlier one packed.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative, sep } from 'node:path'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { packFile } from '#backend/foundation/files/packed-file.ts'
import { packedLayersFolder } from '#backend/remote/install/source/build-source.ts'
import { listFiles } from '#backend/remote/install/source/pack-layers.ts'
import { serverPartsName, type ServerParts } from '#backend/remote/install/source/release-layers.ts'
import { platformKeyOf, type BuildTarget } from './build-target.ts'
import { planHostLayers, readBuildIdOf } from './host-layers.ts'

const portable = (path: string) => path.replaceAll(sep, '/')
/** From this size on, a program holds a whole Node.js. */
const likeNodeBytes = 50e6

/**
 * Adds the servers for other machines to a release that is otherwise complete: of each server only what the release has
 * nowhere else.
 */
export async function addServers(release: string, build: string, targets: readonly BuildTarget[]): Promise<void> {
  const folder = join(release, packedLayersFolder)
  const known: ServerParts['contents'] = {}
  // Runs when all else lies in the release, since only what is listed here can be reused. Of files
  // with equal content, the last one listed stands for all.
  for (const path of await listFiles(release)) known[await hashFile(path)] = { path: portable(relative(release, path)) }
  mkdirSync(folder, { recursive: true })

  for (const target of targets) {
    const node = await hashFile(target.node)
    const contents: ServerParts['contents'] = {}
    /** Puts a file that the release lacks beside the parts. */
    const add = async (path: string, digest: string) => {
      const { mode, size } = statSync(path)
      // A program of 90 MB that isn't the target's Node.js is packed with that one as its model,
      // and `like` records the model's digest. Node.js itself can't be its own model.
      const isLikeNode = digest !== node && size > likeNodeBytes
      const packed = join(folder, digest)
      await packFile(path, packed, isLikeNode ? target.node : undefined)
      return {
        path: portable(relative(release, packed)),
        packed: { isProgram: (mode & 0o100) !== 0, ...(isLikeNode && { like: node }) },
      }
    }
    const layers: ServerParts['layers'] = []
    for (const { id, key, isShared = false, layOut } of await planHostLayers(build, target)) {
      const content = mkdtempSync(join(tmpdir(), 'orvane-parts-'))
      try {
        await layOut(content)
        const files: Record<string, string> = {}
        for (const path of await listFiles(content)) {
          const digest = await hashFile(path)
          files[portable(relative(content, path))] = digest
          // `add` runs only for a digest that is new to all targets so far, but `contents` gets
          // the entry either way: this target's JSON has to resolve each digest in its `files`.
          contents[digest] = known[digest] ??= await add(path, digest)
        }
        layers.push({ id, isShared, key, files })
      } finally {
        rmSync(content, { recursive: true, force: true })
      }
    }
    const parts: ServerParts = { buildId: readBuildIdOf(build), layers, contents }
    writeFileSync(join(folder, serverPartsName(platformKeyOf(target))), JSON.stringify(parts))
  }
}
