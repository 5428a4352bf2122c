import { sessionDrafts, type PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import type { NewTaskSeed } from '../composer/staged-resources.ts'

/** What the launcher's overlay and its window share. */
export const storedLauncherDraft = (): PromptDraft => sessionDrafts.draftOf('launcher')

/** Writes a launch that did not come about back into the launcher's draft. False where the person has begun another. */
export async function keepSeedInDraft({ prompt = '', attachments = [] }: NewTaskSeed): Promise<boolean> {
  const draft = storedLauncherDraft()
  await draft.loaded
  const present = draft.read()
  if (present.text.trim() !== '' || present.attachments.length > 0) return false
  draft.write({
    text: prompt,
    attachments: attachments.map(({ id, name, mimeType, path }) => ({ id, name, mimeType, ...(path && { path }) })),
  })
  await draft.save()
  return true
}
