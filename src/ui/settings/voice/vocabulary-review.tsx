/*
 * Shows the dictation vocabulary as a list to review and a form to add words. Edits go through
 * useVocabulary as functions from the vocabulary before to the one after, and the list is drawn
 * again from what that hook returns. A row offers approval and dismissal only while it has
 * suggested pairs, but can always be deleted. Since a row can vanish under the button just
 * pressed, useRowFocus gets the keys in the order they are shown.
 */
import { Check, Trash2, X } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SettingSaveStatus } from '#ui/components/settings/setting-field.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { VoiceEngineState } from '#ui/voice/engine/use-voice-engine.ts'
import { useVocabulary, vocabularyKey } from '#ui/session/vocabulary/vocabulary-setting.ts'
import {
  addTerm,
  approvePairs,
  dismissPairs,
  type Vocabulary,
  type VocabularyTerm,
} from '#ui/voice/vocabulary/vocabulary.ts'
import { useRowFocus } from './row-focus.ts'
import styles from './voice.module.css'

/** The words that dictation has learned from corrections, and those that the person adds. */
export function VocabularyReview({ dictating }: Pick<VoiceEngineState, 'dictating'>) {
  const t = useTranslation()
  const fieldId = useId()
  const list = useRef<HTMLUListElement>(null)
  const { vocabulary, change, remove } = useVocabulary()
  const [word, setWord] = useState('')
  // The function gets the vocabulary as it is when the change is made, so an edit need not build
  // on the copy from this render. A failure is logged.
  const edit = (next: (before: Vocabulary) => Vocabulary) => logFailure('changing the vocabulary', change(next))
  // The field is emptied only after the change has gone through. A rejected change skips setWord
  // and ends in the log of the submit handler.
  async function add(): Promise<void> {
    await change((before) => addTerm(before, word, Date.now()))
    // What was typed meanwhile stays, as does a word that could not be stored.
    setWord((now) => (now === word ? '' : now))
  }
  // A word added by hand is always listed; a learned one needs at least one pair that is not
  // dismissed. Words with a suggestion come first, then the latest change: a suggested word with
  // updatedAt 1 stands before a plain one with 9, which stands before a plain one with 5.
  const terms = [...vocabulary]
    .filter(([, { manual, pairs }]) => manual || pairs.some(({ status }) => status !== 'dismissed'))
    .toSorted(
      ([, one], [, other]) =>
        Number(hasSuggestion(other)) - Number(hasSuggestion(one)) || other.updatedAt - one.updatedAt,
    )
  // The order must be that of the rendered rows, because the focus moves to the next key in this
  // array. The list has a tabIndex of -1 so that it can take the focus itself when no row button
  // is left to take it.
  useRowFocus(
    list,
    terms.map(([key]) => key),
  )
  return (
    <>
      {dictating === 'parakeet' && <p className={styles.muted}>{t('settings.voice.vocabulary.unused')}</p>}
      <form
        className={styles.adding}
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page anew.
          event.preventDefault()
          if (word.trim() !== '') logFailure('adding a word', add())
        }}
      >
        <label htmlFor={fieldId} className={styles.hidden}>
          {t('settings.voice.vocabulary.word')}
        </label>
        <Input
          id={fieldId}
          size="md"
          placeholder={t('settings.voice.vocabulary.word')}
          value={word}
          onChange={({ currentTarget }) => setWord(currentTarget.value)}
        />
        <SettingSaveStatus settingKey={vocabularyKey} label={t('settings.section.voiceVocabulary')} />
        <Button type="submit" disabled={word.trim() === ''}>
          {t('settings.voice.vocabulary.add')}
        </Button>
      </form>
      {terms.length === 0 && <p className={styles.muted}>{t('settings.voice.vocabulary.empty')}</p>}
      {terms.length > 0 && (
        <ul ref={list} tabIndex={-1} className={styles.terms}>
          {terms.map(([key, term]) => (
            <TermRow
              key={key}
              termKey={key}
              term={term}
              edit={edit}
              onDelete={() => logFailure('deleting a word', remove(key))}
            />
          ))}
        </ul>
      )}
    </>
  )
}

/**
 * One open suggestion is enough to move a word to the top of the list.
 */
const hasSuggestion = ({ pairs }: VocabularyTerm) => pairs.some(({ status }) => status === 'suggested')

interface TermRowProps {
  termKey: string
  term: VocabularyTerm
  edit: (next: (before: Vocabulary) => Vocabulary) => void
  onDelete: () => void
}

/**
 * Dismissed pairs are left out of the row altogether. Approve and dismiss act on all its suggested
 * pairs at once, not on one of them.
 */
function TermRow({ termKey: key, term, edit, onDelete }: TermRowProps) {
  const t = useTranslation()
  const { term: name, pairs } = term
  const shown = pairs.filter(({ status }) => status !== 'dismissed')
  // The buttons pass on exactly the keys that this render showed as suggested.
  const suggested = new Set(shown.filter(({ status }) => status === 'suggested').map(({ heardKey }) => heardKey))
  // Joins the misheard forms in the way of the language, in English for instance “a”, “b”, or “c”.
  const heard = new Intl.ListFormat(t.locale, { type: 'disjunction' }).format(shown.map((pair) => `“${pair.heard}”`))
  return (
    <li data-row={key} className={styles.term}>
      <span className={styles.names}>
        <span>
          {name} {suggested.size > 0 && <Badge variant="info">{t('settings.voice.vocabulary.suggested')}</Badge>}
        </span>
        {shown.length > 0 && <small>{t('settings.voice.vocabulary.heard', { heard })}</small>}
      </span>
      {suggested.size > 0 && (
        <>
          <IconButton
            label={t('settings.voice.vocabulary.approve', { name })}
            onClick={() => edit((before) => approvePairs(before, key, suggested, Date.now()))}
          >
            <Check aria-hidden />
          </IconButton>
          <IconButton
            label={t('settings.voice.vocabulary.dismiss', { name })}
            onClick={() => edit((before) => dismissPairs(before, key, suggested, Date.now()))}
          >
            <X aria-hidden />
          </IconButton>
        </>
      )}
      <IconButton label={t('settings.voice.vocabulary.delete', { name })} onClick={onDelete}>
        <Trash2 aria-hidden />
      </IconButton>
    </li>
  )
}
