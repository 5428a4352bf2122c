import { isRecord } from '#common/json/read.ts'
import { numberParameter, pickParameters, recordQuery } from './forms.ts'
import type { QueryCodec } from './method.ts'

/** The arguments: session id, optional {`epoch`, `sinceSeq`}, optional {`budgetBytes`}. */
export const sessionHistoryQuery: QueryCodec = {
  queryFields: ['sessionId', 'since', 'options'],
  toQuery: ([sessionId, since, options]) => ({
    ...pickParameters({ sessionId }, { sessionId: 'string' }),
    ...pickParameters(since, { epoch: 'string', sinceSeq: 'number' }),
    ...pickParameters(options, { budgetBytes: 'number' }),
  }),
  fromQuery: (query) => [
    query.get('sessionId'),
    recordFrom({ epoch: query.get('epoch') ?? undefined, sinceSeq: numberParameter(query, 'sinceSeq') }),
    recordFrom({ budgetBytes: numberParameter(query, 'budgetBytes') }),
  ],
}

/** The arguments: session id, {`epoch`, `beforeSeq`, optional `budgetBytes`}. */
export const earlierHistoryQuery: QueryCodec = {
  queryFields: ['sessionId', 'before'],
  toQuery: ([sessionId, before]) => ({
    ...pickParameters({ sessionId }, { sessionId: 'string' }),
    ...pickParameters(before, historyCursor),
  }),
  fromQuery: (query) => [query.get('sessionId'), cursorFrom(query)],
}

/**
 * The arguments: session id, tool call id, optional {`epoch`, `beforeSeq`, `budgetBytes`}, optional {`budgetBytes`}.
 * The separate budget wins over the cursor's, so both read the same when they arrive.
 */
export const subagentHistoryQuery: QueryCodec = {
  queryFields: ['sessionId', 'toolCallId', 'cursor', 'budget'],
  toQuery: ([sessionId, toolCallId, cursor, budget]) => ({
    ...pickParameters({ sessionId, toolCallId }, { sessionId: 'string', toolCallId: 'string' }),
    ...pickParameters(cursor, historyCursor),
    ...pickParameters(budget, { budgetBytes: 'number' }),
  }),
  fromQuery: (query) => [
    query.get('sessionId'),
    query.get('toolCallId'),
    query.has('epoch') || query.has('beforeSeq') ? cursorFrom(query) : undefined,
    recordFrom({ budgetBytes: numberParameter(query, 'budgetBytes') }),
  ],
}

/** The arguments: folder or null, whether to include spawn scanners, optional session id. */
export const discoveredSessionsQuery: QueryCodec = {
  queryFields: ['cwd', 'includeSpawnScanners', 'forSessionId'],
  toQuery: ([cwd, includeSpawnScanners, forSessionId]) => ({
    ...pickParameters({ cwd }, { cwd: 'string' }),
    ...(includeSpawnScanners === true ? { includeSpawnScanners: '1' } : {}),
    ...pickParameters({ forSessionId }, { forSessionId: 'string' }),
  }),
  fromQuery: (query) => [
    query.get('cwd'),
    query.get('includeSpawnScanners') === '1',
    query.get('forSessionId') ?? undefined,
  ],
}

const identityQuery = recordQuery(['adapterId', 'sessionId', 'cwd', 'accountId', 'conversationScope'])

/**
 * The identity of a conversation that an agent program stored itself. An account that is null (the default account)
 * differs from an absent one, and travels as an empty parameter.
 */
export const discoveredHistoryQuery: QueryCodec = {
  toQuery: ([identity]) => {
    const { accountId, resumeSource } = isRecord(identity) ? identity : {}
    const { version, store, family, filePath } = isRecord(resumeSource) ? resumeSource : {}
    return {
      ...identityQuery.toQuery([identity]),
      ...(accountId === null ? { accountId: '' } : {}),
      ...pickParameters(
        { resumeVersion: version, resumeStore: store, resumeFamily: family, resumeFilePath: filePath },
        { resumeVersion: 'number', resumeStore: 'string', resumeFamily: 'string', resumeFilePath: 'string' },
      ),
    }
  },
  fromQuery: (query) => {
    const [identity] = identityQuery.fromQuery(query)
    return [
      {
        ...(identity as object),
        ...(query.get('accountId') === '' ? { accountId: null } : {}),
        ...(resumeParameters.some((name) => query.has(name)) ? { resumeSource: resumeSourceFrom(query) } : {}),
      },
    ]
  },
}

const resumeParameters = ['resumeVersion', 'resumeStore', 'resumeFamily', 'resumeFilePath']

function resumeSourceFrom(query: URLSearchParams) {
  const version = query.get('resumeVersion')
  return {
    version: version === '2' ? 2 : 1,
    // A store that came with an unknown version must not pass for one that this build understands.
    store: version === '1' || version === '2' ? (query.get('resumeStore') ?? '') : '',
    family: query.get('resumeFamily') ?? '',
    ...(version === '2' ? { filePath: query.get('resumeFilePath') ?? '' } : {}),
  }
}

/** Everything about an attachment except its bytes, which are the request's raw body. */
export const attachmentUploadQuery: QueryCodec = {
  toQuery: ([input]) => {
    const target = isRecord(input) ? input.target : undefined
    return {
      ...pickParameters(target, { kind: 'string', taskId: 'string', terminalId: 'string', sessionId: 'string' }),
      ...pickParameters(input, { name: 'string', mimeType: 'string', description: 'string', uploadId: 'string' }),
    }
  },
  fromQuery: (query) => {
    const read = (names: string[]) => names.flatMap((name) => (query.has(name) ? [[name, query.get(name)]] : []))
    return [
      {
        target: Object.fromEntries(read(['kind', 'taskId', 'terminalId', 'sessionId'])),
        ...Object.fromEntries(read(['name', 'mimeType', 'description', 'uploadId'])),
      },
    ]
  },
}

const historyCursor = { epoch: 'string', beforeSeq: 'number', budgetBytes: 'number' } as const

const cursorFrom = (query: URLSearchParams) =>
  recordFrom({
    epoch: query.get('epoch') ?? undefined,
    beforeSeq: numberParameter(query, 'beforeSeq'),
    budgetBytes: numberParameter(query, 'budgetBytes'),
  })

/** Makes a record without the absent members. A record that would be empty counts as an absent argument. */
function recordFrom(members: Record<string, unknown>): Record<string, unknown> | undefined {
  const present = Object.entries(members).filter(([, value]) => value !== undefined)
  return present.length > 0 ? Object.fromEntries(present) : undefined
}
