/*
 * Shows a path as two spans, so that styles can shorten the folder and leave the file name whole;
 * the full path is in a tooltip and in hidden text.
 */
import { baseName } from '#common/text/base-name.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import styles from './prompts.module.css'

/** A path of which the folder may be cut off, and the file never. */
export function KeyPathLabel({ keyPath }: { keyPath: string }) {
  const name = baseName(keyPath)
  // With the name `id_rsa`, `/home/ada/.ssh/id_rsa` leaves `/home/ada/.ssh/`. If the path doesn't
  // end in the name, no folder is shown.
  const folder = keyPath.endsWith(name) ? keyPath.slice(0, keyPath.length - name.length) : ''
  return (
    <>
      <Tooltip>
        <TooltipTrigger asChild>
          <span aria-hidden className={styles.keyPath}>
            {folder && <span className={styles.folder}>{folder}</span>}
            <span>{name}</span>
          </span>
        </TooltipTrigger>
        <TooltipContent className={styles.wholePath}>{keyPath}</TooltipContent>
      </Tooltip>
      <VisuallyHidden>{keyPath}</VisuallyHidden>
    </>
  )
}
