/*
 * Lets a person answer a request from within the palette, by buttons on the row, a menu with the
 * broader answers, or keys. Each way draws on the same `AnswerSheet`, and the buttons and menus
 * hand the chosen `Answer` to `onAnswer` without acting on it themselves. The controls on the row
 * stay out of the tab order, and the menu gives the focus back through `focusPaletteInput` when it
 * closes.
 */
import { ChevronDown } from 'lucide-react'
import { useState, type MouseEvent } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { AnswerButton } from '#ui/components/primitives/button/answer-button.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ariaKeyShortcuts, comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { AnswerHoverCard } from '#ui/session/answers/answer-hover-card.tsx'
import type { Answer, AnswerSheet } from '#ui/session/answers/answer-sheet.ts'
import styles from './palette.module.css'
import { focusPaletteInput } from './row-menu.tsx'

interface AnswerButtonsProps {
  sheet: AnswerSheet
  /** Where in its list the row stands. */
  index: number
  /** The task that asks, and its session. */
  task: string
  session: string
  onAnswer: (answer: Answer) => void
}

/** On the row itself. They don't take the focus. */
export function AnswerButtons({ sheet, index, task, session, onAnswer }: AnswerButtonsProps) {
  const t = useTranslation()
  const { allow, deny } = sheet
  // What the plain yes and no have in common. The spoken label also names the task, since several
  // rows can have buttons with the same words.
  const button = (answer: Answer) => ({
    place: `${index}`,
    size: 'xs' as const,
    tabIndex: -1,
    'aria-label': t('goToFile.answer.named', { action: answer.label, subject: task }),
    // Typing goes on in the palette's input, so a press mustn't move the focus to the button.
    onPointerDown: (event: { preventDefault: () => void }) => event.preventDefault(),
    onClick: (event: MouseEvent) => {
      // The button lies within a row. Without this the click would also reach the handlers of the
      // elements around it, on top of giving the answer.
      event.stopPropagation()
      onAnswer(answer)
    },
  })
  return (
    <AnswerHoverCard sheet={sheet} task={task} session={session}>
      <span className={styles.answers}>
        <span className={styles.split}>
          {allow && <AnswerButton {...button(allow)}>{allow.label}</AnswerButton>}
          <AnswerMenu sheet={sheet} subject={task} onAnswer={onAnswer} />
        </span>
        {deny && (
          <AnswerButton variant="ghost" {...button(deny)}>
            {deny.label}
          </AnswerButton>
        )}
      </span>
    </AnswerHoverCard>
  )
}

/** All answers, also those that allow what comes later. Its button is only seen where there are such. */
function AnswerMenu({
  sheet,
  subject,
  onAnswer,
}: { subject: string } & Pick<AnswerButtonsProps, 'sheet' | 'onAnswer'>) {
  const t = useTranslation()
  // Held here and not left to the menu, because the click handler below has to open it for a press
  // of a key.
  const [isOpen, setOpen] = useState(false)
  // The trigger is rendered even when there are no broader answers, and `data-bare` then marks it
  // for styling. Otherwise the attribute is `undefined` and React leaves it out.
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger asChild>
        <Button
          size="xs"
          iconOnly
          data-palette-row-menu=""
          data-bare={sheet.broader.length === 0 || undefined}
          tabIndex={-1}
          aria-label={t('goToFile.answer.more', { subject })}
          onMouseDown={(event) => event.preventDefault()}
          onClick={(event) => {
            // `detail` counts the clicks of a pointer and is 0 for a click that comes from the
            // keyboard. A mouse click has at least 1 and so leaves the state of the menu alone.
            event.stopPropagation()
            // A press of the mouse has opened it already; this is the key.
            if (event.detail === 0) setOpen(true)
          }}
        >
          <ChevronDown aria-hidden className={iconClass('sm')} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="end"
        // The palette would take the keys for its rows.
        onKeyDown={(event) => event.stopPropagation()}
        onCloseAutoFocus={focusPaletteInput}
      >
        <AnswerItems sheet={sheet} onAnswer={onAnswer} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

interface AnswerItemsProps {
  sheet: AnswerSheet
  onAnswer: (answer: Answer) => void
}

/** The answers as the items of a menu. */
export function AnswerItems({ sheet: { allow, broader, deny }, onAnswer }: AnswerItemsProps) {
  // Gives undefined for an answer that the sheet doesn't have, which React renders as nothing. The
  // keycaps are hidden from screen readers, as `aria-keyshortcuts` already tells them the keys.
  const item = (answer: Answer | undefined, combo?: string) =>
    answer && (
      <DropdownMenuItem
        key={answer.id}
        aria-keyshortcuts={combo && ariaKeyShortcuts(combo, isMacPlatform())}
        onSelect={() => onAnswer(answer)}
      >
        {answer.label}
        {combo && (
          <span aria-hidden className={styles.answerKeys}>
            <ComboCaps combo={combo} />
          </span>
        )}
      </DropdownMenuItem>
    )
  // The broader answers stand between yes and no and have no keys of their own, so they take a
  // deliberate choice from the menu. As this is an array, the ids of the answers serve as React
  // keys and have to differ within a sheet.
  return [item(allow, answerCombos.allow), ...broader.map((answer) => item(answer)), item(deny, answerCombos.deny)]
}

/**
 * The menu items and the hints both read these, so they can't show different keys for the same
 * answer. `AnswerItems` stands above but reads them only when it renders, after the module has
 * loaded.
 */
export const answerCombos = { allow: 'Mod+Enter', deny: 'Mod+Shift+Enter' } as const

/** Shows which keys answer what is highlighted. */
export function AnswerKeyHints({ sheet }: { sheet: AnswerSheet }) {
  // A hint appears only for an answer that the sheet has, so a request without a plain no shows
  // just the keys for yes.
  return (
    <>
      {sheet.allow && <KeyHint combo={answerCombos.allow} text={sheet.allow.label} />}
      {sheet.deny && <KeyHint combo={answerCombos.deny} text={sheet.deny.label} />}
    </>
  )
}

export function KeyHint({ combo, text }: { combo: string; text: string }) {
  return (
    <span className={styles.hint}>
      <ComboCaps combo={combo} />
      {text}
    </span>
  )
}

function ComboCaps({ combo }: { combo: string }) {
  const t = useTranslation()
  // The platform decides how a combination is shown, so callers pass the neutral form, such as
  // `Mod+Enter`.
  return <Keycaps size="xs" parts={comboKeycaps(combo, { isMac: isMacPlatform(), t })} />
}
