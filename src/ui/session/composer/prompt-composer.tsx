/*
 * Joins the text editor, attachments, suggestions, prompt history and dictation around one draft.
 * The draft is what they share: the editor and the dictation button receive it directly, and the
 * attachments are read from it. Key presses enter through the editor, which is given callbacks for
 * the suggestion list, the history and sending. A send by key or through the handle first asks the
 * dictation whether it has words still to write. A parent controls the field through the handle.
 */
import { useComposedRefs } from '@radix-ui/react-compose-refs'
import { Paperclip } from 'lucide-react'
import type { DictationButtonHandle } from './dictation/dictation-button.tsx'
import { VoiceLearningContext } from './dictation/use-dictation-ledger.ts'
import { use, useCallback, useImperativeHandle, useMemo, useRef, useState, type ReactNode, type Ref } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useEffectiveCombo } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { late } from '#ui/foundation/start/lazy-module.tsx'
import { ComposerCardFooter, ComposerCardFrame } from '#ui/work/composer/composer-card.tsx'
import { DraftAttachments } from './attachments/draft-attachments.tsx'
import type { FileAccess } from './attachments/file-access.ts'
import { useAttachments, type AttachmentsController } from './attachments/use-attachments.ts'
import styles from './composer.module.css'
import { ComposerToolButton } from './composer-tool-button.tsx'
import type { DictationOutcome } from '#ui/voice/dictation/dictation-ledger.ts'
import type { PromptDraft } from './drafts/session-drafts.ts'
import { useDraft } from './drafts/use-draft.ts'
import { DropToAttachOverlay, useFileDrop } from './drop-overlay.tsx'
import type { MarkupInputs } from './editor/markup/build-decorations.ts'
import { readPastedAppLink } from './editor/markup/app-links.ts'
import { PromptComposerEditor, type ComposerEditorHandle } from './editor/prompt-composer-editor.tsx'
import { usePromptHistoryKeys } from './editor/prompt-history.ts'
import { useAppLinkTitles } from './links/app-link-titles.ts'
import { useSendShortcut } from './send-menu/composer-actions.ts'
import { useKnownTokens } from './suggestions/known-tokens.ts'
import { SuggestionList } from './suggestions/suggestion-list.tsx'
import type { SuggestionSource } from './suggestions/suggestion-source.ts'
import { suggestionId, useSuggestions } from './suggestions/use-suggestions.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

/**
 * Loaded by a dynamic import; the import at the top brings only a type. Until the button is
 * mounted, `dictation.current` is null.
 */
const DictationButton = late(() => import('./dictation/dictation-button.tsx'), 'DictationButton')

export interface PromptComposerHandle {
  focus(): void
  editor(): ComposerEditorHandle | null
  isPreparing(): boolean
  /** Sends the prompt after the words that are being dictated. `way` replaces the default way of sending. */
  send(way?: () => void): void
}

export interface PromptComposerProps {
  /** The draft that holds the text and the attachments. */
  draft: PromptDraft
  ref?: Ref<PromptComposerHandle>
  access: FileAccess
  label?: string
  placeholder?: string | undefined
  /** The composer can't be written in. */
  disabled?: boolean
  /** Called by the keys that send a prompt. */
  onSend: () => void
  onInterruptAndSend?: (() => void) | undefined
  onSendAfterTurn?: (() => void) | undefined
  onShiftTab?: (() => void) | undefined
  /** The person's earlier prompts, the oldest first. */
  getHistory?: () => readonly string[]
  suggestions?: readonly SuggestionSource[]
  /**
   * Pass a stable function: a new one makes new markup inputs, and quote blocks compare it by
   * identity.
   */
  onQuoteClick?: (index: number) => void
  /** Called when dictated text was removed. */
  onTextReplaced?: () => void
  /** The name of the conversation or form, which the title bar shows during a dictation; null while it has none. */
  dictationTarget: string | null
  /** Called when a dictation has changed the text. */
  onDictated?: (outcome: DictationOutcome) => void
  /** Gets pasted text; answers true when it was attached instead of written. */
  addPastedText: (text: string) => boolean
  /** Shown above the text, inside the frame. */
  header?: ReactNode
  /** The agent is at work. */
  working?: boolean
  /** Shown left of the buttons. */
  options?: ReactNode
  /** Shown at the right end: the send button and its neighbours. */
  children: ReactNode
}

/**
 * These defaults stand outside the component so that each render gets the same reference.
 */
const noPrompts = () => []
const noSources: readonly SuggestionSource[] = []

/** The field for prompts, with attachments, suggestions and dictation. Chats use it, and forms that start a session. */
export function PromptComposer({
  draft,
  ref,
  access,
  label,
  placeholder,
  disabled = false,
  onSend,
  onInterruptAndSend,
  onSendAfterTurn,
  onShiftTab,
  getHistory = noPrompts,
  suggestions: sources = noSources,
  onQuoteClick,
  onTextReplaced,
  dictationTarget,
  onDictated,
  addPastedText,
  header,
  working = false,
  options,
  children,
}: PromptComposerProps) {
  const t = useTranslation()
  const editor = useRef<ComposerEditorHandle>(null)
  // The frame element is held twice. The state renders again once the element exists, so that the
  // suggestion list gets its anchor; the `root` ref hands it to the dictation button without a
  // render.
  const [frame, setFrame] = useState<HTMLElement | null>(null)
  const root = useRef<HTMLElement>(null)
  const dictation = useRef<DictationButtonHandle>(null)
  const attachments = useDraft(draft, (content) => content.attachments)
  const files = useAttachments(draft, access)
  // Without this context no dictation button is drawn, so `send` finds no handle and sends at
  // once.
  const canDictate = use(VoiceLearningContext) !== null
  // The drop handlers stay on the frame while the composer is disabled, so the files go to a
  // function that does nothing.
  const { isDragging, dropTarget } = useFileDrop(disabled ? ignoreFiles : files.add)
  const suggestions = useSuggestions(sources, editor)
  const history = usePromptHistoryKeys(editor, getHistory)
  // `page` holds two combos at most, as those that are null are left out.
  const combos = {
    send: useSendShortcut(),
    interruptAndSend: useEffectiveCombo('chat-interrupt-and-send'),
    sendAfterTurn: useEffectiveCombo('chat-send-after-turn'),
    page: [useEffectiveCombo('chat-prev-prompt'), useEffectiveCombo('chat-next-prompt')].filter(
      (combo) => combo !== null,
    ),
  }

  // Read only when the prompt is really sent. A send that waits for dictated words thus calls the
  // newest `onSend`, and `send` needn't change with that prop.
  const plainSend = useLatest(onSend)
  const send = useCallback(
    (way = () => plainSend.current()) => {
      // True means that the dictation has taken `way` over and will run it, so calling it here as
      // well would send twice. False, or undefined without a button, sends now.
      if (!dictation.current?.sendWhenWritten(way)) way()
    },
    [plainSend],
  )
  useImperativeHandle(
    ref,
    () => ({
      // Both members read the ref at the time of the call, so the handle doesn't hold on to an
      // editor that is gone.
      focus: () => editor.current?.focus(),
      editor: () => editor.current,
      isPreparing: files.isPreparing,
      send,
    }),
    [files, send],
  )

  const { open } = suggestions
  return (
    <>
      {open && <SuggestionList suggestions={open} label={t('composer.suggestions')} anchor={frame} />}
      <ComposerCardFrame
        ref={useComposedRefs(setFrame, root)}
        data-slot="prompt-composer"
        working={working}
        className={mergeClassNames(styles.frame, disabled && styles.disabled)}
        onBlur={suggestions.close}
        {...dropTarget}
      >
        {header}
        {attachments.length > 0 && <DraftAttachments attachments={attachments} onRemove={files.remove} />}
        <PromptComposerEditor
          ref={editor}
          draft={draft}
          label={label ?? t('composer.label')}
          placeholder={placeholder}
          readOnly={disabled}
          activeOption={open ? suggestionId(open, open.active) : undefined}
          markup={useMarkup(draft, onQuoteClick)}
          onCaret={suggestions.onCaret}
          keys={{
            combos,
            popup: suggestions.onKeyDown,
            // While suggestions are open this answers false, which leaves the arrow keys to the
            // list. Otherwise the history takes ArrowUp only with the caret at the very start, and
            // ArrowDown only while browsing with the caret at the end.
            onFirstChance: (event) => !open && history.handleHistoryKeyDown(event),
            onShiftTab,
            onInterruptAndSend,
            onSendAfterTurn,
            isPreparing: files.isPreparing,
            onTextReplaced,
            // Wrapped so that nothing the caller passes can be taken for `way`.
            onSend: () => send(),
            // The editor calls this when its draft is emptied from outside the typing, as after a
            // send. If the browsing went on, ArrowDown could write the remembered unsent text into
            // the empty field.
            onEmptied: () => history.reset(),
          }}
          paste={{
            attachments: { add: files.add, addText: addPastedText },
            readLink: readPastedAppLink,
            onTextReplaced,
          }}
        />
        <ComposerCardFooter
          start={
            <>
              <AttachButton files={files} disabled={disabled} />
              {canDictate && (
                <DictationButton
                  ref={dictation}
                  draft={draft}
                  editor={editor}
                  root={root}
                  target={dictationTarget}
                  disabled={disabled}
                  onSend={onSend}
                  onDictated={onDictated}
                />
              )}
            </>
          }
          end={
            <>
              {options}
              {children}
            </>
          }
        />
        {isDragging && <DropToAttachOverlay />}
      </ComposerCardFrame>
    </>
  )
}

const ignoreFiles = () => {}

/**
 * The visible button opens the browser's file dialog by clicking a hidden file input, and the
 * input's change event hands over the files.
 */
function AttachButton({ files, disabled }: { files: AttachmentsController; disabled: boolean }) {
  const t = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // Copied to an array first, because emptying the field below also clears its file list.
          files.add([...(currentTarget.files ?? [])])
          // An emptied field reports a change also when the same file is chosen again.
          currentTarget.value = ''
        }}
      />
      <ComposerToolButton
        tooltip={t('composer.attach')}
        aria-label={t('composer.attach')}
        iconOnly
        disabled={disabled}
        onClick={() => input.current?.click()}
      >
        <Paperclip aria-hidden />
      </ComposerToolButton>
    </>
  )
}

/**
 * The result is memoized because the editor dispatches an update for each new `markup` object.
 * Without that, every render of the composer would send one, with new `labels` that no drawn quote
 * block equals.
 */
function useMarkup(draft: PromptDraft, onQuoteClick: PromptComposerProps['onQuoteClick']): Partial<MarkupInputs> {
  const t = useTranslation()
  const known = useKnownTokens()
  const titles = useAppLinkTitles(draft)
  return useMemo(
    () => ({
      known,
      titles,
      onQuoteClick: onQuoteClick ?? null,
      labels: { showMore: t('composer.quote.showMore'), showLess: t('composer.quote.showLess') },
      linkWords: {
        // The translation key is built from the kind: `task` uses `composer.link.task` when the
        // title is known and `composer.link.taskUnnamed` when only the id is. A new kind therefore
        // needs both texts.
        label: (kind, title) => t(`composer.link.${kind}`, { title }),
        fallback: (kind, id) => t(`composer.link.${kind}Unnamed`, { id }),
      },
    }),
    [t, known, titles, onQuoteClick],
  )
}
