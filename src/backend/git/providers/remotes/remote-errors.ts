const patterns = [
  ['hostNotFound', /Could not resolve host|nodename nor servname|Name or service not known|No such host/i],
  ['hostKeyUnverified', /Host key verification failed/i],
  [
    'authRequired',
    /could not read Username|could not read Password|terminal prompts disabled|Authentication failed|Permission denied|returned error: 40[13]\b/i,
  ],
  [
    'notFound',
    /Repository not found|repository '.*' not found|does not appear to be a git repository|returned error: 404\b/i,
  ],
] as const

export type RemoteErrorKind = (typeof patterns)[number][0] | 'other'

/** Why a remote could not be read, from what git said. */
export const classifyRemoteError = (text: string): RemoteErrorKind =>
  patterns.find(([, pattern]) => pattern.test(text))?.[0] ?? 'other'
