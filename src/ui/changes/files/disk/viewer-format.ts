import { extensionOf } from '#common/files/mime-types.ts'
import type { ViewerFormat } from '../file-document.ts'

const formats: Record<string, ViewerFormat> = {
  '.pdf': 'pdf',
  '.md': 'markdown',
  '.mdx': 'markdown',
  '.markdown': 'markdown',
  '.html': 'html',
  '.htm': 'html',
  '.svg': 'svg',
  ...Object.fromEntries(
    ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'ico', 'avif'].map((ending) => [`.${ending}`, 'image' as const]),
  ),
}

/** How a file is shown by its name; null for one that is plain text, or nothing that can be shown. */
export const viewerFormatOf = (path: string): ViewerFormat | null => formats[extensionOf(path)] ?? null
