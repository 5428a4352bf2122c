/** The only file of a published runtime that its manifest doesn't list. */
export const manifestFileName = 'manifest.json'

const maxPathLength = 4096
const maxSegmentBytes = 255
/** Characters that aren't allowed in a file name on one of the systems that Orvane runs on. */
const nonPortable = /[\u0000-\u001f\u007f<>"|?*]|\p{Surrogate}/u
/** Names that Windows gives to devices, whatever follows the first dot. */
const reservedNames = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\..*)?$/i

interface PathRule {
  breaks(path: string, segments: string[]): boolean
  message: string
}

/** What a path must not be. The rules are checked in this order, and the first broken one is named. */
const rules: PathRule[] = [
  { breaks: (path) => path !== path.normalize('NFC'), message: 'must use NFC normalization' },
  { breaks: (path) => path.length > maxPathLength, message: 'is too long' },
  { breaks: (path) => path.startsWith('/') || path.includes('\\'), message: 'must be a portable relative path' },
  { breaks: (path) => path.includes(':'), message: 'must not contain a Windows drive or alternate data stream' },
  {
    breaks: (_, segments) => segments.some((segment) => ['', '.', '..'].includes(segment)),
    message: 'contains an unsafe path segment',
  },
  {
    breaks: (_, segments) => segments.some((segment) => Buffer.byteLength(segment) > maxSegmentBytes),
    message: 'contains a long segment',
  },
  {
    breaks: (_, segments) => segments.some((segment) => /[. ]$/.test(segment)),
    message: 'contains a Windows-ambiguous segment',
  },
  {
    breaks: (_, segments) => segments.some((segment) => nonPortable.test(segment)),
    message: 'contains a non-portable character',
  },
  {
    breaks: (_, segments) => segments.some((segment) => reservedNames.test(segment)),
    message: 'contains a reserved Windows name',
  },
  {
    breaks: (_, [first = '']) => first.toLowerCase() === manifestFileName,
    message: 'collides with the persisted manifest',
  },
]

/** Answers the path of a manifest's entry when it names the same file inside the runtime on every system. */
export function requireEntryPath(path: unknown, position: number): string {
  if (typeof path !== 'string') throw new TypeError(`entries[${position}].path must be a text`)
  const segments = path.split('/')
  const broken = rules.find((rule) => rule.breaks(path, segments))
  if (broken) throw new Error(`entries[${position}].path ${broken.message}`)
  return path
}
