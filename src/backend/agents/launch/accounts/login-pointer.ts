/*
 * Copies the last login named in the normal home's config file into an account's own one, editing
 * the text in place so that comments and other settings survive. It gives up silently when there
 * is nothing to copy or the account's file must not be touched, and a failed write is only logged.
 */
import { join } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HomePair } from './shared-entries.ts'

const fileName = 'config.json'

/**
 * Host and login together identify a user: `["h","ann"]` as text. The result is falsy without a
 * login.
 */
const userKeyOf = (user: unknown) => {
  const { host, login } = recordOf(user) ?? {}
  return textOf(login) && JSON.stringify([host, login])
}

/** Names the normal home's last user in an account's `config.json`, unless somebody else logged in there. */
export async function writeLoginPointer(homes: HomePair, logger: ScopedLogger): Promise<void> {
  const { applyEdits, modify, parse } = await import('jsonc-parser')
  // The program begins the file with comments.
  const read = (text: string): JsonRecord | undefined => {
    // The parser gives a result even for damaged text, so the errors decide whether it may be
    // used.
    const errors: never[] = []
    const config = recordOf(parse(text, errors, { allowTrailingComma: true }))
    return errors.length === 0 ? config : undefined
  }
  const normal = read(await readOutsideText(join(homes.normal, fileName)).catch(() => ''))
  const user = normal?.lastLoggedInUser
  if (!normal || !userKeyOf(user)) return
  const users = [normal.loggedInUsers, normal.logged_in_users].find(Array.isArray) ?? [user]
  const path = join(homes.own, fileName)
  try {
    let text = (await unlessMissing(readOutsideText(path))) ?? '{}\n'
    const own = read(text)
    const present = userKeyOf(own?.lastLoggedInUser)
    // A present login is replaced only if the normal home lists that user as well.
    if (!own || present === userKeyOf(user) || (present && !users.map(userKeyOf).includes(present))) return
    for (const [key, value] of Object.entries({ lastLoggedInUser: user, loggedInUsers: users })) {
      // Each edit is worked out on the text that the previous one produced, since its positions
      // would not fit otherwise.
      text = applyEdits(text, modify(text, [key], value, { formattingOptions: { insertSpaces: true, tabSize: 2 } }))
    }
    await replaceFile(path, text.endsWith('\n') ? text : `${text}\n`, 0o600)
  } catch (err) {
    logger.warn('sandbox: copilot login pointer not written', { err })
  }
}
