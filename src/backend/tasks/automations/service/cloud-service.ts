/*
 * Sends each request as a JSON POST to a path that ends in its name, answers the `data` of the
 * reply, and turns an error status into an `AutomationServiceError`.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { AutomationServiceError, type AutomationService } from './automation-service.ts'

/** The automation service of the account. `send` adds its address and the token. */
export const createCloudAutomationService =
  (send: (path: string, init: RequestInit) => Promise<Response>): AutomationService =>
  async (name, request) => {
    const response = await send(`v1/automations/${name}`, { method: 'POST', body: JSON.stringify(request) })
    const { status, ok } = response
    if (ok) return recordOf(await response.json())?.data
    // An error body may not be JSON; the status must still reach the caller, with the plain
    // message.
    const message = textOf(recordOf(await response.json().catch(() => undefined))?.message)
    const plain = status === 401 ? 'Sign in to use automations.' : `The automation service answered ${status}.`
    throw new AutomationServiceError(status, message ?? plain)
  }
