/*
 * Defines the two tools with which an agent reads and saves colour themes. Checking and storing is
 * left to the `themes` object; the handlers turn its inspection of a file into a record and add
 * text that says what to do next. A rejected `inspect` or `save` passes through the same helper,
 * which adds advice to theme refusals.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { themeNoticeText } from '#common/themes/files/theme-notices.ts'
import type { ThemeInspection } from '#backend/themes/inspect-theme.ts'
import { findLowContrast } from '#backend/themes/theme-contrast.ts'
import type { UserThemes } from '#backend/themes/user-themes.ts'
import { recordAnswer, recordText, textAnswer } from '../server/answers.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import { themeFolderListing, themeGuide, withAdvice } from './theme-texts.ts'

/**
 * Empty lists become undefined, and `theme_save` relies on that: it tests `errors` and
 * `hardToRead` for truth, and an empty array would count as a problem.
 */
async function toRecord({ file, text, family, errors, notices }: ThemeInspection) {
  const failures = errors.map(({ message, line, column }) =>
    line ? `${message} (line ${line}, column ${column})` : message,
  )
  // Contrast is looked up only if the file gave a family and its text is at hand.
  const hardToRead = family && text !== undefined ? await findLowContrast(file, text) : []
  return {
    file,
    name: family?.name,
    themes: family?.themes.map(({ id, polarity }) => ({ id, polarity })),
    errors: failures.length > 0 ? failures : undefined,
    notices: notices.length > 0 ? notices.map(themeNoticeText) : undefined,
    hardToRead: hardToRead.length > 0 ? hardToRead : undefined,
  }
}

export function createThemeTools(
  themes: Pick<UserThemes, 'folder' | 'hasTrash' | 'inspect' | 'listEntries' | 'save'>,
): ToolFamily {
  // The return type `never` lets this serve as a `catch` handler without widening the type of the
  // awaited result.
  const raiseWithAdvice = (err: unknown): never => {
    throw withAdvice(err, themes)
  }

  const get = defineTool({
    name: 'theme_get',
    description:
      "Without file: the format of Orvane's colour themes, and the user's theme files. With file: what is wrong with that one, then its text.",
    readOnly: true,
    inputSchema: { file: z.string().optional().describe('A file of the themes folder, such as harbor.json.') },
    // A file with mistakes is still answered, record first and text after it, so that the agent
    // can correct it. Only a file without text is an error, and its message lists the folder to
    // show which files there are.
    async handler({ file }) {
      if (file === undefined) return textAnswer(`${themeGuide}\n\n${themeFolderListing(await themes.listEntries())}`)
      const read = await themes.inspect(file).catch(raiseWithAdvice)
      if (read.text !== undefined) return textAnswer(`${recordText(await toRecord(read))}\n${read.text}`)
      throw new ToolError(
        `${file} can't be read: ${read.errors[0]?.message}\n\n${themeFolderListing(await themes.listEntries())}`,
      )
    },
  })

  const save = defineTool({
    name: 'theme_save',
    description: "Checks a theme file and saves it in the user's themes folder. Call theme_get first for the format.",
    inputSchema: {
      text: z.string().describe('The whole file, as JSON text.'),
      file: z.string().optional().describe("Its name, ending in .json. Default: from the family's name."),
      replace: z.boolean().optional().describe('Overwrite a file of that name.'),
    },
    async handler(args) {
      const saved = await themes.save(args).catch(raiseWithAdvice)
      const record = await toRecord(saved)
      // Members that don't apply are falsy and filtered out. With errors alone the hint reads
      // "What errors names was left out. Correct it, and save with replace: true."; with neither
      // problem only the last sentence is left.
      const hint = [
        record.errors && 'What errors names was left out.',
        record.hardToRead && 'What hardToRead names lies too close to its ground.',
        record.errors || record.hardToRead
          ? 'Correct it, and save with replace: true.'
          : 'The user can pick it in the settings now.',
      ]
      // Names the same places as the advice for an existing file, and is reported only if a file
      // was replaced.
      const oldFileIn = themes.hasTrash ? 'the Trash' : join(themes.folder, '.removed')
      return recordAnswer({
        ...record,
        ...(saved.replaced && { replaced: true, oldFileIn }),
        hint: hint.filter(Boolean).join(' '),
      })
    },
  })

  return { tools: [get, save], executors: [] }
}
