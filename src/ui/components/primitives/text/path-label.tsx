import { mergeClassNames } from '../class-names.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../tooltip/tooltip.tsx'
import styles from './text.module.css'

export interface PathLabelProps {
  path: string
  emphasizeBasename?: boolean
  /** Whether the whole path shows on hover and focus. */
  tooltip?: boolean
  className?: string
}

/** A path on one line. What doesn't fit is cut off at its start, because the end tells paths apart. */
export function PathLabel({ path, emphasizeBasename = false, tooltip = true, className }: PathLabelProps) {
  const label = (
    <span className={mergeClassNames(styles.path, className)}>
      <bdi dir="ltr">{emphasizeBasename ? <EmphasizedPath path={path} /> : path}</bdi>
    </span>
  )
  if (!tooltip) return label
  return (
    <Tooltip>
      <TooltipTrigger asChild>{label}</TooltipTrigger>
      <TooltipContent className={styles.wholePath}>{path}</TooltipContent>
    </Tooltip>
  )
}

function EmphasizedPath({ path }: { path: string }) {
  const [basename] = /[^\\/]+(?=[\\/]*$)/.exec(path) ?? []
  if (!basename) return path
  const start = path.lastIndexOf(basename)
  return (
    <>
      {path.slice(0, start)}
      <strong>{basename}</strong>
      {path.slice(start + basename.length)}
    </>
  )
}
