/** The output of `git count-objects --verbose`, with sizes in bytes. */
export function parseObjectStatistics(output: string) {
  const values = new Map(
    Array.from(output.matchAll(/^([^:\n]+):[ \t]*(\d+)/gm), ([, key, n]) => [key!.trim(), Number(n)]),
  )
  // A field that the output lacks reads as 0, so empty output gives zeros throughout.
  const count = (key: string) => values.get(key) ?? 0
  // Git reports the size fields in KiB: `size-pack: 3` becomes 3072.
  const bytes = (key: string) => count(key) * 1024
  return {
    count: count('count'),
    size: bytes('size'),
    inPack: count('in-pack'),
    packs: count('packs'),
    sizePack: bytes('size-pack'),
    prunePackable: count('prune-packable'),
    garbage: count('garbage'),
    sizeGarbage: bytes('size-garbage'),
  }
}
