import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import styles from './file-glyph.module.css'
import { fileIconFor, type FileIcon } from './file-icons.ts'

const colorOf = ({ dark, light }: FileIcon) => dark && `light-dark(${light}, ${dark})`

/** The icon of a file, by its name. It is 1 em large: a file tree sets `font-size: 16px` on it. */
export function FileGlyph({ path, className }: { path: string; className?: string }) {
  const icon = fileIconFor(path)
  return (
    <span
      aria-hidden
      data-glyph={icon.glyph}
      className={mergeClassNames(styles.glyph, className)}
      style={{ color: colorOf(icon) }}
    />
  )
}

/** For an editor's widgets, which no component can draw. */
export function createFileGlyph(path: string): HTMLElement {
  const icon = fileIconFor(path)
  const element = Object.assign(document.createElement('span'), { className: styles.glyph, ariaHidden: 'true' })
  element.dataset.glyph = icon.glyph
  element.style.color = colorOf(icon)
  return element
}
