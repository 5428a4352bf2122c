/*
 * Offers the built-in themes as tiles, plus one that follows the system, and below them the choice
 * of a working copy. Each press goes straight to the settings hooks, and their values come back to
 * mark what is chosen, so there is no draft here. The button at the end therefore has nothing to
 * submit and only calls `onNext`.
 */
import { workingCopyModes } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import type { ListedTheme } from '#common/themes/files/listed-theme.ts'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { builtInFamilies } from '#ui/shell/theme/list/theme-families.ts'
import { ThemePreview } from '#ui/shell/theme/settings/theme-preview.tsx'
import { toPreviewTheme, type ThemeValues, type TilePreview } from '#ui/shell/theme/settings/tile-states.ts'
import { useThemeValues, type ChooseThemes } from '#ui/shell/theme/settings/use-theme-values.ts'
import { usePulseMascot } from '../narration/mascot-hints.tsx'
import { resolveOnboardingLine } from '../narration/onboarding-lines.ts'
import type { StepProps } from './get-started-page.tsx'
import { Stage } from './stage.tsx'
import styles from './get-started.module.css'

const themes = builtInFamilies.flatMap((family) => family.themes)
/**
 * Built once for the module, so `useThemeValues` gets the same map on every render.
 */
const catalog = new Map(themes.map((theme) => [theme.id, theme]))
/**
 * The `!` holds only for ids in the catalog. The system tile asks for `dark` and `light`, so both
 * must remain among the built-in families.
 */
const previewOf = (id: string) => toPreviewTheme(catalog.get(id)!)

/** How Orvane looks, and where new tasks work. */
export function ThemeStep({ onNext, onBack }: StepProps) {
  const t = useTranslation()
  const pulse = usePulseMascot()
  const [values, choose] = useThemeValues(catalog)
  // A theme's tile sets the appearance and the theme of its own polarity together: a light theme
  // `x` gives `{ appearance: 'light', light: 'x' }` and does not mention the dark one. The system
  // tile sends the appearance alone.
  const pick = (value: string, choice: Parameters<ChooseThemes>[0]) => {
    choose(choice)
    // Follows each press, also one on the tile that is already chosen.
    pulse('found')
  }
  return (
    <Stage
      title={t('onboarding.guided.step.theme')}
      line={resolveOnboardingLine({ step: 'theme' })}
      next={{ label: t('onboarding.guided.finish'), onSelect: onNext }}
      onBack={onBack}
    >
      <div role="group" aria-label={t('onboarding.guided.theme.label')} className={styles.themes}>
        <ThemeTile
          name={t('onboarding.guided.theme.system')}
          label={t('onboarding.guided.theme.system')}
          preview={{ kind: 'split', dark: previewOf('dark'), light: previewOf('light') }}
          isPressed={values.appearance === 'system'}
          onPress={() => pick('system', { appearance: 'system' })}
        />
        {themes.map((theme) => {
          // Used twice: as the visible text, and inside the translated label that says what a
          // press does.
          const name = nameOf(theme, t('settings.theme.mode.dark'), t('settings.theme.mode.light'))
          return (
            <ThemeTile
              key={theme.id}
              name={name}
              label={t('settings.theme.use', { name })}
              preview={{ kind: 'single', theme: toPreviewTheme(theme) }}
              isPressed={isShown(theme, values)}
              onPress={() => pick(theme.id, { appearance: theme.polarity, [theme.polarity]: theme.id })}
            />
          )
        })}
      </div>
      <WorkingCopyChoice />
    </Stage>
  )
}

/** Two of them are named like the program. */
const nameOf = ({ id, name }: ListedTheme, dark: string, light: string): string =>
  id === 'dark' ? dark : id === 'light' ? light : name

/**
 * Both the appearance and the theme kept for that polarity must match. With appearance `dark`,
 * dark theme `dark` and light theme `light`, only the `dark` tile is pressed, though `light` is
 * still remembered. With `system` none of the themes matches, which leaves the system tile as the
 * pressed one.
 */
const isShown = ({ id, polarity }: ListedTheme, { appearance, darkTheme, lightTheme }: ThemeValues): boolean =>
  appearance === polarity && (polarity === 'dark' ? darkTheme : lightTheme) === id

interface ThemeTileProps {
  /**
   * The visible text. Screen readers get `label` instead, because `aria-label` replaces a button's
   * content as its name.
   */
  name: string
  /** What a press does. */
  label: string
  preview: TilePreview
  /**
   * Comes from the settings' values, not from the press itself, so a tile cannot get out of step
   * with them.
   */
  isPressed: boolean
  onPress: () => void
}

function ThemeTile({ name, label, preview, isPressed, onPress }: ThemeTileProps) {
  return (
    <button type="button" aria-pressed={isPressed} aria-label={label} className={styles.theme} onClick={onPress}>
      <ThemePreview preview={preview} />
      <span>{name}</span>
    </button>
  )
}

/**
 * Read from the settings contract, so the key is not spelled out a second time here.
 */
const { key } = settings['tasks.working-copy']

function WorkingCopyChoice() {
  const t = useTranslation()
  const [chosen, choose] = useChoiceSetting(key, workingCopyModes, 'worktree')
  // Serves as the heading and as the radio group's accessible name, which keeps the two alike.
  const title = t('onboarding.orv.theme.workingCopy.title')
  return (
    <section className={styles.source}>
      <h2>{title}</h2>
      <RadioGroup layout="row" aria-label={title} className={styles.workingCopy}>
        {workingCopyModes.map((value) => (
          <RadioOption
            key={value}
            name="working-copy"
            title={t(`settings.taskWorkingCopy.${value}.label`)}
            description={t(`settings.taskWorkingCopy.${value}.hint`)}
            checked={chosen === value}
            onChange={() => {
              choose(value)
            }}
          />
        ))}
      </RadioGroup>
    </section>
  )
}
