import { assumeUnchanged, parseIndex, statsLength, submoduleMode } from '../checkout/index-file.ts'

/** Whether the index holds only what changed since another file beside it. */
export const isSplitIndex = (bytes: Buffer, hashLength: number, { starts } = parseIndex(bytes, hashLength)): boolean =>
  bytes.includes('link', starts.at(-1)!, 'latin1')

/** Whether any entry is marked to be overlooked, or is a submodule. Nothing for an index that is split. */
export function findMarks(bytes: Buffer, hashLength: number): { hidden: boolean; submodules: boolean } | undefined {
  if (isSplitIndex(bytes, hashLength)) return undefined
  const { entries } = parseIndex(bytes, hashLength)
  return {
    hidden: entries.some(
      ({ at, isSkipped }) => isSkipped || (bytes.readUInt16BE(at + statsLength + hashLength) & assumeUnchanged) !== 0,
    ),
    submodules: entries.some(({ mode }) => mode === submoduleMode),
  }
}
