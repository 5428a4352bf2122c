/*
 * Draws one theme source as a list item: a preview button that chooses its themes, a caption with
 * its name, and further buttons for an update, for problems of its file, for each polarity and for
 * removal. What is shown comes from the tile's state and from labels derived from it, and clicks
 * leave through the callbacks, so the component stores nothing itself. A placeholder tile gets an
 * icon in place of the preview button and therefore cannot be chosen as a whole. The problems
 * button opens a popover that lists what was found in the file.
 */
import { CircleAlert, FileWarning, Trash2, TriangleAlert } from 'lucide-react'
import { useId } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ThemeFileProblems } from '../list/theme-problems.ts'
import { themeProblemItemText, themeProblemSummary } from './problem-texts.ts'
import { polarityIcons, ThemeUpdateButton, type ThemeUpdateOffer } from './theme-blocks.tsx'
import { ThemePreview } from './theme-preview.tsx'
import styles from './theme-settings.module.css'
import { polarities, themeTileLabels, type Appearance, type TileState } from './tile-states.ts'
import type { ChooseThemes } from './use-theme-values.ts'

interface ThemeTileProps {
  state: TileState
  appearance: Appearance
  /**
   * When undefined, the tile draws no update chip and its description does not mention an update.
   */
  update: ThemeUpdateOffer | undefined
  onChoose: ChooseThemes
  /**
   * Gets the file of the tile, and can only be called for a tile that has one, as the remove
   * button is not drawn otherwise.
   */
  onRemove: (file: string) => void
}

export function ThemeTile({ state, appearance, update, onChoose, onRemove }: ThemeTileProps) {
  const t = useTranslation()
  // The first id ties the caption to the preview button, so a click on the name also presses it.
  // The second points the button to a hidden element, whose text can still serve as its
  // description.
  const [bodyId, descriptionId] = [useId(), useId()]
  const { tile, preview, assigned } = state
  const { file, problems } = tile
  const labels = themeTileLabels(state, appearance, update !== undefined, t)
  // The slots that a click on the preview sets. A tile with both a dark and a light theme gives
  // both under 'system', but under 'light' only ['light'], so the choice for dark stays as it was.
  const slots = polarities.filter((slot) => tile[slot] && (appearance === 'system' || appearance === slot))
  return (
    <li className={styles.tile} data-selected={state.selected || undefined} data-in-use={state.inUse || undefined}>
      {tile.placeholder ? (
        <span className={styles.placeholder}>
          <FileWarning aria-hidden />
        </span>
      ) : (
        <OptionalTooltip content={labels.tip}>
          <button
            id={bodyId}
            type="button"
            className={styles.body}
            aria-label={labels.bodyLabel}
            aria-pressed={state.pressed}
            aria-describedby={labels.description ? descriptionId : undefined}
            onClick={() => onChoose(Object.fromEntries(slots.map((slot) => [slot, tile[slot]])))}
          >
            <ThemePreview preview={preview} />
          </button>
        </OptionalTooltip>
      )}
      <span id={descriptionId} hidden>
        {labels.description}
      </span>
      {update && <ThemeUpdateButton offer={update} name={labels.name} variant="chip" />}
      <div className={styles.caption}>
        <label htmlFor={bodyId} className={styles.name} title={labels.name}>
          {labels.name}
        </label>
        {problems && <ProblemsButton problems={problems} />}
        {appearance === 'system' &&
          slots.map((slot) => {
            // These buttons are drawn only under 'system'. Each sends one slot, so the dark theme
            // of one tile can be combined with the light theme of another, which the preview
            // button cannot do for a tile that fills both.
            const Icon = polarityIcons[slot]
            return (
              <IconButton
                key={slot}
                size="xs"
                label={labels.slotLabel[slot]}
                aria-pressed={assigned[slot]}
                className={styles.slot}
                onClick={() => onChoose({ [slot]: tile[slot] })}
              >
                <Icon />
              </IconButton>
            )
          })}
      </div>
      {file !== undefined && (
        <IconButton
          size="xs"
          variant="outline"
          label={t('settings.theme.removeFile', { file })}
          className={styles.remove}
          onClick={() => onRemove(file)}
        >
          <Trash2 />
        </IconButton>
      )}
    </li>
  )
}

/**
 * The trigger is labelled with the longer tip, while the popover and its heading use the summary's
 * name. A position is printed only for an error that has both a line and a column.
 */
function ProblemsButton({ problems }: { problems: ThemeFileProblems }) {
  const t = useTranslation()
  const { name, tip } = themeProblemSummary(problems, t)
  // The severity picks the icon and is also the class name looked up in the style module, so a new
  // severity needs a class there too.
  const { severity, outcome, leftOut, items } = problems
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton size="xs" label={tip} className={styles[severity]}>
          {severity === 'error' ? <CircleAlert /> : <TriangleAlert />}
        </IconButton>
      </PopoverTrigger>
      <PopoverContent aria-label={name} className={styles.problems}>
        <h3>{name}</h3>
        {outcome === 'not-loaded' && <p>{t('settings.theme.notLoaded')}</p>}
        {leftOut.length > 0 && <p>{t('settings.theme.leftOut', { ids: leftOut.join(', ') })}</p>}
        <ul>
          {items.map((item) => (
            <li key={JSON.stringify(item)}>
              {item.kind === 'error' && item.line !== undefined && item.column !== undefined && (
                <b>{t('settings.theme.position', { line: item.line, column: item.column })} </b>
              )}
              {themeProblemItemText(item, t)}
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  )
}
