import { useQueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import { isRecord, parseJson } from '#common/json/read.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import {
  findSettingText,
  readSettings,
  useAppSetting,
  useChangeSharedSetting,
  useSetSetting,
} from '#ui/foundation/settings/app-settings.ts'
import { forgetPendingTerm } from './voice-learning.ts'
import { listLearnedTerms, readStoredTerm, removeTerm, type Vocabulary } from '#ui/voice/vocabulary/vocabulary.ts'

/** The setting with the vocabulary. The back end stores it, so that it is the same on all devices. */
export const vocabularyKey = 'voice.vocabulary'

/** Reads the stored vocabulary. `changed`: invalid parts were left out. */
function readVocabulary(stored: unknown): { vocabulary: Vocabulary; changed: boolean } {
  const entries = Object.entries(isRecord(stored) ? stored : {})
  const terms = entries.map(([key, value]) => [key, readStoredTerm(key, value)] as const)
  return {
    vocabulary: new Map(terms.flatMap(([key, term]) => (term ? [[key, term.entry]] : []))),
    changed: terms.some(([, term]) => !term || term.changed),
  }
}

/** The words that dictation has learned, and how to change them. */
export function useVocabulary() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const { loaded, value } = useAppSetting(vocabularyKey)
  const { mutateAsync } = useSetSetting()
  const { mutateAsync: changeStored } = useChangeSharedSetting()
  const { vocabulary } = useMemo(() => readVocabulary(value), [value])
  return useMemo(() => {
    const write = (next: Vocabulary) =>
      mutateAsync({ key: vocabularyKey, value: JSON.stringify(Object.fromEntries(next)) })
    /** Reads the stored vocabulary again, because another window may have changed it. */
    const read = async () => {
      const settings = await readSettings(client.app)
      queryClient.setQueryData(queryKeys.settings(), settings)
      const stored = readVocabulary(parseJson(findSettingText(settings, vocabularyKey) ?? ''))
      if (stored.changed) await write(stored.vocabulary)
      return stored.vocabulary
    }
    const change = (next: (vocabulary: Vocabulary) => Vocabulary): Promise<void> =>
      changeStored({
        key: vocabularyKey,
        change(value) {
          const stored = readVocabulary(value)
          const after = next(stored.vocabulary)
          return after === stored.vocabulary && !stored.changed ? value : Object.fromEntries(after)
        },
      })
    const added = [...vocabulary.values()]
      .filter(({ manual }) => manual)
      .toSorted((one, other) => other.updatedAt - one.updatedAt)
    return {
      loaded,
      vocabulary,
      /**
       * The terms for a speech recognizer, the most important ones first. It writes a term when it hears something
       * similar.
       */
      learnedTerms: [...new Set([...added, ...listLearnedTerms(vocabulary)].map(({ term }) => term))],
      read,
      write,
      change,
      /** Removes a term. It is suggested again only after two new corrections. */
      remove(this: void, key: string): Promise<void> {
        forgetPendingTerm(key)
        return change((before) => removeTerm(before, key))
      },
    }
  }, [client, queryClient, mutateAsync, changeStored, loaded, vocabulary])
}
