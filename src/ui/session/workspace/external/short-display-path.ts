const isDrive = (piece: string) => /^[a-z]:$/i.test(piece)
/** Whether a part of a path is generated, such as a UUID or a hash. */
const isGeneratedId = (piece: string) =>
  /^(?=.*\d)[\da-f]{12,}$|^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(piece)

/** The last parts of a path, by which people know the folder. */
export function shortDisplayPath(path: string): string {
  const separator = path.includes('\\') ? '\\' : '/'
  const all = path.split(/[\\/]+/).filter((piece) => piece !== '' && !isDrive(piece))
  const isInHome = all.length >= 2 && /^(?:home|users)$/i.test(all[0]!)
  const pieces = (isInHome ? all.slice(2) : all).map((piece) =>
    isGeneratedId(piece) ? `${piece.slice(0, 4)}…` : piece,
  )
  if (pieces.length === 0) return path
  const lead = pieces.length > 2 ? ['…'] : isInHome ? ['~'] : []
  return [...lead, ...pieces.slice(-2)].join(separator)
}
