/*
 * Draws the title row of a resource, with the name as plain heading text, as the button of a menu
 * or, while `rename.renaming` holds, as an editor. Key presses within the row bubble to
 * `rename.onKeyDown`, which can turn the heading into the editor. Once editing ends, the heading
 * is mounted again and its button can take the focus back.
 */
import { ChevronDown } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import { InlineTextEditor } from '#ui/components/inputs/inline-editable-text.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import type { ResourceRename } from '../actions/use-resource-rename.ts'
import styles from './detail.module.css'
import type { DetailTitleRow } from './title-row.ts'

interface DetailTitleProps {
  title: string
  titleRow?: DetailTitleRow | undefined
  rename?: ResourceRename | undefined
  actions?: ReactNode
}

/** Names a resource. Its menu opens from the name, which can be written anew in its place. */
export function DetailTitle({ title, titleRow = {}, rename, actions }: DetailTitleProps) {
  const { titleId, glyph, nameMenu = [], kindAction, leading, trailing } = titleRow
  const name = (
    <TruncationTooltip content={title}>
      <span className={styles.title}>{title}</span>
    </TruncationTooltip>
  )
  // Null while the editor stands in place of the heading. The button is looked up inside the
  // heading when it is needed; a name without a menu has none, and then nothing is focused.
  const heading = useRef<HTMLHeadingElement>(null)
  return (
    <div className={styles.titleRow} onKeyDown={rename?.onKeyDown}>
      {leading}
      {glyph}
      {rename?.renaming ? (
        <NameEditor name={title} rename={rename} onEnd={() => heading.current?.querySelector('button')?.focus()} />
      ) : (
        <h2 ref={heading} id={titleId} className={styles.heading}>
          {nameMenu.length === 0 ? (
            name
          ) : (
            <SectionedDropdownMenu
              sections={nameMenu}
              trigger={
                <button type="button" data-pane-name-menu className={styles.nameButton}>
                  {name}
                  <ChevronDown aria-hidden />
                </button>
              }
            />
          )}
        </h2>
      )}
      {kindAction}
      <span className={styles.actions}>
        {actions}
        {trailing}
      </span>
    </div>
  )
}

interface NameEditorProps {
  name: string
  rename: ResourceRename
  onEnd?: () => void
}

/**
 * The text editor decides when editing is over: it gets the promise of `save`, rejection included,
 * and `rename.end` runs only in its `onEnd`.
 */
export function NameEditor({ name, rename, onEnd }: NameEditorProps) {
  const t = useTranslation()
  return (
    <InlineTextEditor
      before={name}
      label={t('taskDetail.resource.name')}
      save={rename.save}
      onEnd={({ refocus }) => {
        rename.end()
        // The heading is back only after `end` has led to a new render. Focusing at once would
        // find no button, so it waits for the next frame.
        if (refocus) requestAnimationFrame(() => onEnd?.())
      }}
    />
  )
}
