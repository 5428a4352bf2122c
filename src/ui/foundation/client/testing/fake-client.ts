import type { RequestClient, RequestGroupName } from '#contract/requests/calls.ts'
import type { RequestSignatures } from '#contract/requests/signatures.ts'
import type { BackendClient } from '../backend-client.ts'

/** Only methods with a signature can be faked, and only by it: a test can't invent what the back end doesn't answer. */
export type FakeRequests = {
  [Group in RequestGroupName]?: {
    [Method in keyof RequestClient[Group] & string]?: `${Group}.${Method}` extends keyof RequestSignatures
      ? RequestClient[Group][Method]
      : never
  }
}

type FakeConnection = { [Member in Exclude<keyof BackendClient, RequestGroupName>]?: Partial<BackendClient[Member]> }

export const fakeClient = (fakes: FakeRequests & FakeConnection): BackendClient => fakes as unknown as BackendClient
