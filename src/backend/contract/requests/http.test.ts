/*
 * Sends every method of the contract through an HTTP and an IPC client and checks that the right
 * handler gets the right arguments. The handlers are generated from the contract, record their
 * arguments in one shared variable and answer their own name, so calls have to run one at a time.
 * Over HTTP a call is built, fetched from a local server, decoded there and dispatched; over IPC
 * it is only cloned and dispatched. The remaining tests need no server: they compare the text of
 * requests and the arguments decoded from them.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { RequestContract } from '#contract/index.ts'
import {
  argumentNames,
  createRequestClient,
  handleRequest,
  type RequestHandlers,
  type RequestName,
  requestMethods,
} from './calls.ts'
import { encodeFileDescription, fileDescriptionHeader, readFileAnswer } from './file-bytes.ts'
import {
  buildRequestCall,
  decodeRequestArguments,
  findHttpMethod,
  InvalidRequestJsonError,
  requestHeaders,
} from './http.ts'

/**
 * The arguments of the last call. In these tests, every handler keeps what it was called with, and answers its own
 * name.
 */
let received: unknown[] | undefined
/**
 * Generated from the contract, so a method added there is covered without a change here.
 * Object.fromEntries loses the exact keys, hence the cast.
 */
const handlers = Object.fromEntries(
  Object.entries(RequestContract).map(([group, methods]) => [
    group,
    Object.fromEntries(
      Object.keys(methods).map((method) => [
        method,
        (...args: unknown[]) => {
          received = args
          // The same form as the name in requestMethods, so a call that lands on the wrong handler
          // shows up as a wrong answer.
          return `${group}.${method}`
        },
      ]),
    ),
  ]),
) as unknown as RequestHandlers

/**
 * The text has 15 bytes. The server describes it as the range 0 to 15, as readFileAnswer refuses a
 * body of another length.
 */
const fileBytes = new TextEncoder().encode('bytes of a file')

/**
 * Serves three kinds of method: ordinary ones with JSON both ways, uploads with raw bytes in the
 * request, and file reads with raw bytes in the answer.
 */
const server = createServer(async (request, response) => {
  const url = new URL(request.url ?? '', 'http://localhost')
  const method = findHttpMethod(request.method ?? '', url.pathname)
  if (!method) return response.writeHead(404).end()
  const body = Buffer.concat(await Array.fromAsync<Buffer>(request))
  // Entries with an HTTP handler of their own carry raw bytes. Among them, a query marks the
  // upload, whose description needs the URL because the bytes fill the body.
  const ownHandler = method.entry.ownHandler?.includes('http')
  if (ownHandler && method.entry.query) {
    // The decoder isn't given the body here, because raw bytes would be refused as invalid JSON.
    const [input] = decodeRequestArguments(method.entry, url.searchParams, '')
    // The bytes go back into the record as text, so that the handler's argument equals the sample,
    // whose bytes are the text raw.
    const answer = await handleRequest(handlers, method, [{ ...(input as object), bytes: body.toString() }])
    return response.end(JSON.stringify(answer))
  }
  const answer = await handleRequest(
    handlers,
    method,
    decodeRequestArguments(method.entry, url.searchParams, body.toString()),
  )
  if (!ownHandler) return response.end(JSON.stringify(answer))
  const size = fileBytes.length
  // The body of a file answer has no room for the handler's answer, so it travels as the file's
  // name and the client reads it from there.
  const file = { name: String(answer), mimeType: 'text/plain', totalBytes: size, start: 0, end: size, mtimeMs: 1.5 }
  response.writeHead(200, { [fileDescriptionHeader]: encodeFileDescription(file) }).end(fileBytes)
})

let baseUrl = ''
// Port 0 lets the system choose a free port, so the address is known only once the server listens.
// The client reads baseUrl at call time for that reason.
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => server.close())

/**
 * The counterpart of the server above; both have to tell uploads and file reads apart by the same
 * two conditions.
 */
const httpClient = createRequestClient('http', async ({ entry }, args) => {
  const call = buildRequestCall(entry, args)
  const ownHandler = entry.ownHandler?.includes('http')
  const upload = ownHandler && entry.query ? (args[0] as { bytes: string }).bytes : undefined
  const response = await fetch(baseUrl + call.path, {
    method: call.method,
    headers: requestHeaders(call, 'token'),
    body: upload ?? call.body,
  })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  // An upload is answered with JSON like an ordinary call. Only a file read goes on to the header.
  if (!ownHandler || upload !== undefined) return response.json()
  return readFileAnswer(response.headers.get(fileDescriptionHeader), await response.bytes()).name
})

/** A client over the desktop's channel, where arguments pass as a structured clone. */
const ipcClient = createRequestClient('ipc', async (method, args) =>
  handleRequest(handlers, method, structuredClone(args)),
)

/**
 * Holds what a query could garble: a space, an ampersand, an equals sign, a non-ASCII letter, a
 * null and a nested record.
 */
const identity = {
  adapterId: 'codex',
  sessionId: 's 1',
  cwd: '/home/a&b=c',
  accountId: null,
  conversationScope: 'work',
  resumeSource: { version: 2, store: 'main', family: 'f', filePath: '/tmp/ü.jsonl' },
}

/** Arguments for the methods whose entry doesn't name them one by one. */
const samples: { [Name in RequestName]?: unknown[] } = {
  'agent.getSessionHistory': ['s1', { epoch: 'e', sinceSeq: 0 }, { budgetBytes: 5000 }],
  'agent.getSessionHistoryEarlier': ['s1', { epoch: 'e', beforeSeq: 40, budgetBytes: 5000 }],
  'agent.getSubagentHistory': ['s1', 't1', { epoch: 'e', beforeSeq: 40, budgetBytes: 5000 }, { budgetBytes: 5000 }],
  'agent.listDiscoveredSessions': ['/repo', true, 's1'],
  'agent.getDiscoveredSessionHistory': [identity],
  'agent.getQualifiedDiscoveredSessionHistory': [identity],
  'agent.uploadAttachment': [
    {
      target: { kind: 'task', taskId: 't1' },
      name: 'ä b.png',
      mimeType: 'image/png',
      description: '',
      uploadId: 'u',
      bytes: 'raw',
    },
  ],
  'app.getThemeGallery': [{ forceRefresh: true }],
  'app.listFeatureFlags': [{ mode: 'anonymous', forceRefresh: true }],
  'git.readTrackedPage': ['/repo', { offset: 0, limit: 200 }],
  'git.listBranchInventory': ['r1', { pullRequests: false }],
  'git.listWorktreeInventory': [{ forceRefresh: true }],
  'provider.listProviders': [{ forceRefresh: true }],
  'provider.listOrgs': [{ forceRefresh: true, providerId: 'jira' }],
  'provider.getIssue': [{ providerId: 'github', identifier: '#7', org: 'o', repo: 'r' }],
  'provider.getPullRequest': [{ providerId: 'github', url: 'https://example.com/a?b=1&c=2', state: 'open' }],
  'provider.resolveProviderItem': [{ providerId: 'github', ref: 'o/r#7' }],
  'provider.getProviderImage': [{ providerId: 'github', itemUrl: 'u', src: 's', commentId: '5' }],
  'provider.getIssueComments': [{ providerId: 'github', issueUrl: 'u' }],
  'provider.listProviderProjects': [{ providerId: 'azure', org: 'o' }],
  'provider.listProviderRepos': [{ providerId: 'azure', org: 'o', project: 'p' }],
  'aiTriggers.updateTrigger': ['a1', { name: 'Nightly', enabled: null }],
}

const record = { text: 'ü "x"', list: [1, null], flag: false }

/**
 * Arguments are chosen from the most specific source down. A query argument becomes text such as
 * 'repoPath + ä/?&=%20', which comes back unchanged only if it is escaped once and decoded once. A
 * GET without a query gets no arguments. Named body members get records that differ in one member,
 * so swapped arguments are noticed.
 */
function sampleArguments({ name, entry }: (typeof requestMethods)[number]): unknown[] {
  const sample = samples[name]
  if (sample) return sample
  if (entry.query) return argumentNames(entry).map((argument) => `${argument} + ä/?&=%20`)
  if (entry.get) return []
  const names = argumentNames(entry)
  return names.length > 0 ? names.map((argument) => ({ ...record, argument })) : [record]
}

// The refused methods are those a transport doesn't offer. Their calls have to fail with a message
// before any handler runs.
test.each([
  {
    transport: 'http',
    client: httpClient,
    refused: [
      'app.openInEditor',
      'app.openInFileManager',
      'app.openInTerminal',
      'app.revealInFileManager',
      'app.openFileWithDefaultApp',
      'app.reportBrowserHost',
      'app.answerBrowserRequest',
    ],
  },
  { transport: 'ipc', client: ipcClient, refused: ['app.setAccessToken', 'app.clearInMemoryAuth'] },
])('every method reaches its own handler with its arguments over $transport', async (offer) => {
  const client = offer.client as unknown as Record<string, Record<string, (...args: unknown[]) => Promise<unknown>>>
  // One call at a time, because all handlers write to the same variable.
  for (const method of requestMethods) {
    const args = sampleArguments(method)
    // Without this reset, a refused call would show the arguments of the method before it.
    received = undefined
    // A failure becomes its message, so refusals and answers can be compared in the same way.
    const answer = await client[method.group]![method.method]!(...args).catch((err: Error) => err.message)
    const expected = offer.refused.includes(method.name)
      ? { answer: `${method.name} is not offered over ${offer.transport}`, received: undefined }
      : { answer: method.name, received: args }
    expect({ answer, received }).toEqual(expected)
  }
})

// Where the decoded arguments differ from the call, the transport can't keep the distinction.
// Positional queries turn absent values into null and numbers into text, while the list body keeps
// undefined as [] and null as [null].
test.each<{ name: string; call: [RequestName, ...unknown[]]; sent: string; decoded: unknown[] }>([
  {
    name: 'absent arguments leave their members out',
    call: ['agent.sendPrompt', 's1', 'Hello'],
    sent: 'POST /agent/send-prompt {"sessionId":"s1","prompt":"Hello"}',
    decoded: ['s1', 'Hello', undefined, undefined, undefined, undefined],
  },
  {
    name: 'a query without values leaves the bare path',
    call: ['agent.listArchived', undefined, null],
    sent: 'GET /agent/archived',
    decoded: [null, null],
  },
  {
    name: 'a deletion names its target in a body',
    call: ['agent.deleteSession', 's1'],
    sent: 'DELETE /agent/session {"sessionId":"s1"}',
    decoded: ['s1'],
  },
  {
    name: 'an optional argument that is absent sends no body',
    call: ['app.clearInMemoryAuth'],
    sent: 'POST /api/auth/access-token/clear',
    decoded: [],
  },
  {
    name: 'an optional argument that is given is a named member',
    call: ['app.clearInMemoryAuth', { tokenDigest: 'd' }],
    sent: 'POST /api/auth/access-token/clear {"opts":{"tokenDigest":"d"}}',
    decoded: [{ tokenDigest: 'd' }],
  },
  {
    name: 'a method without a declared body keeps absent and null arguments apart',
    call: ['provider.writeIssue', undefined, null, 'x', undefined],
    sent: 'POST /api/issue/write [[],[null],["x"],[]]',
    decoded: [undefined, null, 'x', undefined],
  },
  {
    name: 'a method without a declared body may have no argument',
    call: ['tunnel.enable'],
    sent: 'POST /tunnel/enable',
    decoded: [],
  },
  {
    name: 'an empty provider is no choice of a provider',
    call: ['provider.listOrgs', { forceRefresh: true, providerId: '' }],
    sent: 'GET /api/orgs?forceRefresh=1',
    decoded: [{ forceRefresh: true }],
  },
  {
    name: 'without options the handler applies its default',
    call: ['provider.listOrgs'],
    sent: 'GET /api/orgs',
    decoded: [],
  },
  {
    name: 'a page of tracked files keeps the order of its parameters',
    call: ['git.readTrackedPage', '/r', { offset: 0, limit: 200 }],
    sent: 'GET /git/tracked-page?repoPath=%2Fr&offset=0&limit=200',
    decoded: ['/r', { offset: 0, limit: 200 }],
  },
  {
    name: 'an absent page of tracked files reads as zeroes',
    call: ['git.readTrackedPage', '/r'],
    sent: 'GET /git/tracked-page?repoPath=%2Fr',
    decoded: ['/r', { offset: 0, limit: 0 }],
  },
  {
    name: 'the branch inventory has pull requests unless they are refused',
    call: ['git.listBranchInventory', 'r1', { pullRequests: true }],
    sent: 'GET /git/branch-inventory?repoId=r1',
    decoded: ['r1'],
  },
  {
    name: 'a null folder and a false flag send nothing',
    call: ['agent.listDiscoveredSessions', null, false],
    sent: 'GET /agent/discovered-sessions',
    decoded: [null, false, undefined],
  },
  {
    name: 'a separate budget wins over the budget of the cursor',
    call: ['agent.getSubagentHistory', 's', 't', { epoch: 'e', beforeSeq: 4, budgetBytes: 10 }, { budgetBytes: 50 }],
    sent: 'GET /agent/subagent-history?sessionId=s&toolCallId=t&epoch=e&beforeSeq=4&budgetBytes=50',
    decoded: ['s', 't', { epoch: 'e', beforeSeq: 4, budgetBytes: 50 }, { budgetBytes: 50 }],
  },
  {
    name: 'the first read of a history has neither cursor nor budget',
    call: ['agent.getSessionHistory', 's'],
    sent: 'GET /agent/session-history?sessionId=s',
    decoded: ['s', undefined, undefined],
  },
  {
    name: 'the default account differs from an absent one',
    call: ['agent.getDiscoveredSessionHistory', { adapterId: 'a', sessionId: 's', cwd: '/', accountId: null }],
    sent: 'GET /agent/discovered-session-history?adapterId=a&sessionId=s&cwd=%2F&accountId=',
    decoded: [{ adapterId: 'a', sessionId: 's', cwd: '/', accountId: null }],
  },
  {
    name: 'a number in a positional query arrives as text',
    call: ['aiTriggers.listTriggerRuns', 'a1', null, 100],
    sent: 'GET /api/ai-triggers/runs?id=a1&limit=100',
    decoded: ['a1', null, '100'],
  },
])('$name', ({ call: [name, ...args], sent, decoded }) => {
  const { entry } = requestMethods.find((method) => method.name === name)!
  const { method, path, body } = buildRequestCall(entry, args)
  // Filtering drops an absent body, so such a request is only its verb and path.
  expect([method, path, body].filter(Boolean).join(' ')).toBe(sent)
  const { searchParams } = new URL(path, 'http://localhost')
  // The strict comparison tells a missing member from one that is undefined, which toEqual would
  // treat as equal.
  expect(decodeRequestArguments(entry, searchParams, body ?? '')).toStrictEqual(decoded)
})

// Requests from other clients may be incomplete or misshapen. An empty offset and a limit of x
// both read as NaN, and a record where a list of arguments belongs reads as no arguments.
test.each([
  { request: 'GET /api/feature-flags?mode=other', decoded: [] },
  { request: 'GET /git/tracked-page?repoPath=r&offset=&limit=x', decoded: ['r', { offset: NaN, limit: NaN }] },
  {
    request: 'GET /agent/discovered-session-history?resumeVersion=2',
    decoded: [{ resumeSource: { version: 2, store: '', family: '', filePath: '' } }],
  },
  {
    request: 'GET /agent/discovered-session-history?resumeVersion=3&resumeStore=main&resumeFamily=f',
    decoded: [{ resumeSource: { version: 1, store: '', family: 'f' } }],
  },
  { request: 'POST /agent/cancel', body: '["s1"]', decoded: [undefined] },
  { request: 'POST /api/hooks/repair', body: '{}', decoded: [] },
  { request: 'POST /tunnel/enable', body: '{"0":1}', decoded: [] },
])('a foreign request reads as far as it goes: $request', ({ request, body, decoded }) => {
  const [verb = '', target = ''] = request.split(' ')
  const url = new URL(target, 'http://localhost')
  // The verb is needed besides the path, since one path can serve several methods: /git/worktrees
  // lists on GET and deletes on DELETE.
  const method = findHttpMethod(verb, url.pathname)!
  expect(decodeRequestArguments(method.entry, url.searchParams, body ?? '')).toStrictEqual(decoded)
})

// The unquoted value makes the JSON invalid. A parser's own message may quote its input, so the
// expected message is a fixed one without the passphrase.
test('a body that is no JSON is refused without repeating it', () => {
  const decode = () =>
    decodeRequestArguments(RequestContract.git.provideGpgPassphrase, new URLSearchParams(), '{"passphrase": hunter2}')
  expect(decode).toThrow(new InvalidRequestJsonError('request body is not valid JSON'))
})
