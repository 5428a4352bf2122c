import { useState } from 'react'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import type { MarkdownViewMode } from '#ui/changes/chat/markdown-view-toggle.tsx'
import type { ViewerFormat } from '../file-document.ts'

/** Shared by all views of markdown files. */
const useMarkdownPreference = () => useChoiceSetting('markdown.view', ['preview', 'source'] as const, 'preview')

interface PreviewModeOptions {
  /** A choice is that of this view alone. */
  isLocal?: boolean
  /** Somebody followed a link to a page, and not to its source. */
  opensPage?: boolean
  /** Somebody asked for one of its lines, which only the source has. */
  opensLine?: boolean
}

/** Whether a file is shown as it reads or as it is written. Nothing to choose for a file that has only one. */
export function usePreviewMode(
  format: ViewerFormat | null,
  { isLocal = false, opensPage = false, opensLine = false }: PreviewModeOptions = {},
): [mode: MarkdownViewMode, choose: ((mode: MarkdownViewMode) => void) | undefined] {
  const [preferred, prefer] = useMarkdownPreference()
  const [chosen, choose] = useState<MarkdownViewMode | undefined>(opensLine ? 'source' : undefined)
  if (format === 'svg') return [chosen ?? 'preview', choose]
  if (format === 'html') return [chosen ?? (opensPage ? 'preview' : 'source'), choose]
  if (format !== 'markdown') return ['source', undefined]
  return isLocal || opensLine ? [chosen ?? preferred, choose] : [preferred, prefer]
}
