import { useEffect } from 'react'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { sessionDrafts, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { storedLauncherDraft } from '#ui/tasks/launch/launcher-draft.ts'

/** A seed's prompt stands in a draft of its own, so that it takes nothing away. Changed and left, it joins the stored one. */
export function useLauncherDraft(seed: LauncherSeed | undefined): PromptDraft {
  const text = [seed?.action?.prompt, seed?.prompt].filter(Boolean).join('\n\n')
  useEffect(() => {
    if (text === '') return
    const [seeded, stored] = [sessionDrafts.draftOf('launcher-seed'), storedLauncherDraft()]
    seeded.write({ text, attachments: [] })
    return () => {
      const left = seeded.read()
      if (left.text === text && left.attachments.length === 0) return
      const { text: storedText, attachments } = stored.read()
      stored.setText([storedText, left.text].filter(Boolean).join('\n\n'))
      stored.setAttachments([...attachments, ...left.attachments])
    }
  }, [text])
  return text === '' ? storedLauncherDraft() : sessionDrafts.draftOf('launcher-seed')
}
