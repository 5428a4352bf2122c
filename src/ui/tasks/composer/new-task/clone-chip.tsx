/*
 * Shows a repository to be cloned as a chip, with a popover for its folder name and a button that
 * removes it. The name is held by the parent: each change goes out through `onChangeFolder` and
 * comes back in `clone`, and only whether the popover is open is kept here.
 */
import { Download } from 'lucide-react'
import { useId, useState } from 'react'
import { ChipButton, ChipRemoveButton, SegmentedChip } from '#ui/components/chips/segmented-chip.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { nameOfCloneUrl } from '#ui/work/launch/pasted-repo.ts'
import type { PendingClone } from '#ui/work/composer/staged-resources.ts'
import styles from './new-task.module.css'

interface CloneChipProps {
  clone: PendingClone
  /** Empty for the repository's own name. */
  onChangeFolder: (folderName: string) => void
  onRemove: () => void
}

/** A repository that is cloned when the task starts. Its folder may be taken, so it can have another name. */
export function CloneChip({ clone, onChangeFolder, onRemove }: CloneChipProps) {
  // A missing folder name becomes an empty string, which keeps the input controlled from the first
  // render.
  const { cloneUrl, folderName = '', name } = clone
  const t = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const id = useId()
  // Names the popover and the remove button. The chip prefers the trimmed folder name: with `name`
  // "app", a folder of "app-2" shows "app-2", and one of only spaces shows "app".
  const label = name || cloneUrl
  return (
    <SegmentedChip>
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <ChipButton chevron>
            <Download aria-hidden />
            {folderName.trim() || label}
          </ChipButton>
        </PopoverTrigger>
        <PopoverContent aria-label={label}>
          <form
            className={styles.clone}
            onSubmit={(event) => {
              // Enter in the field would otherwise make the browser submit the form and load a
              // page. Nothing needs saving here, as every change was already passed on.
              event.preventDefault()
              setOpen(false)
            }}
          >
            <p>{t('taskComposer.clone.tip', { url: cloneUrl })}</p>
            <label htmlFor={id}>{t('taskComposer.clone.folder')}</label>
            <Input
              id={id}
              size="sm"
              spellCheck={false}
              autoComplete="off"
              placeholder={nameOfCloneUrl(cloneUrl)}
              value={folderName}
              onChange={({ currentTarget }) => onChangeFolder(currentTarget.value)}
            />
          </form>
        </PopoverContent>
      </Popover>
      <ChipRemoveButton aria-label={t('taskComposer.draft.remove', { name: label })} onClick={onRemove} />
    </SegmentedChip>
  )
}
