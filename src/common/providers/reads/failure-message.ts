import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'

const messageLimit = 500
const htmlPage = /<(?:!doctype\s+html|html|head|body)(?![\w-])/i

/** A provider's error as a person can read it: never a whole page, and never long. */
export function providerFailureMessage(error: unknown): string {
  const text = errorMessage(error).trim()
  if (text === '' || htmlPage.test(text)) {
    const failure = recordOf(error)
    const status = finiteNumberOf(failure?.status) ?? finiteNumberOf(recordOf(failure?.response)?.status)
    return status === undefined ? 'Provider request failed.' : `Provider request failed with status ${status}.`
  }
  return text.length > messageLimit ? `${text.slice(0, messageLimit - 3)}...` : text
}
