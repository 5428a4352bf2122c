/*
 * Checks the rules for where a session starts and for which model and effort it gets. The
 * functions under test work on plain data, so small builders for places and options replace any
 * services. The table merges each partial request into a minimal whole one and compares only the
 * fields that its row is about.
 */
import { expect, test } from 'vitest'
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { TaskPlace } from '#backend/tasks/places/task-places.ts'
import { pickSessionModel, type ModelPickRequest } from './model-pick.ts'
import { chooseStartPlace } from './place-names.ts'

/**
 * The branch doubles as the worktree's id and path, so worktree('b') is the place that is found
 * when 'b' is asked for.
 */
const worktree = (branch: string, gone = false): TaskPlace => ({
  kind: 'repo',
  repoId: 'r',
  worktreeId: branch,
  path: `/${branch}`,
  branch,
  gone,
})
const choose = (places: TaskPlace[], worktreeId?: string) =>
  chooseStartPlace(places, { id: 't', folderPath: '/tasks/t' }, new Map([['r', 'shop']]), worktreeId)

// A place that is gone doesn't count as a choice: with a gone and b left, b is taken and a is only
// reported. In the last case c is gone, so the message speaks of 2 places, not 3.
test('a session starts in the one place that there is, and several need a name', () => {
  expect(choose([worktree('a', true), worktree('b')])).toEqual({ place: worktree('b'), alsoGone: ['shop@a'] })
  expect(choose([worktree('a'), worktree('b')], 'b').place).toEqual(worktree('b'))
  expect(choose([]).place.kind).toBe('task-folder')
  expect(() => choose([worktree('a'), worktree('b'), worktree('c', true)])).toThrow(
    'Task task:t has 2 places, so name one with place: shop@a, shop@b.',
  )
})

const select = (id: string, category: string, values: string[]) =>
  ({
    id,
    name: id,
    category,
    type: 'select',
    currentValue: values[0],
    options: values.map((value) => ({ value, name: value })),
  }) as SessionConfigOption
const options = [select('model', 'model', ['small', 'large']), select('effort', 'thought_level', ['low', 'high'])]
/**
 * Both models offer the same efforts, so the effort lost in the second row below comes from the
 * change of model and not from a missing value.
 */
const catalog: ModelCatalog = {
  availableModes: [],
  currentModeId: null,
  defaultModelId: 'small',
  configOptionsByModel: { __default__: options, small: options, large: options },
}
const starter = { modelId: 'large', configOverrides: { effort: 'high' } }
const refusal = (text: string) => ({ kind: 'refused', message: expect.stringContaining(text) })

// The third column picks the catalogue: 'known' passes it, 'empty' passes none, and 'fallback'
// passes the same one marked as borrowed. That is why "huge" is refused in one row and accepted in
// the next.
test.each<[string, Partial<ModelPickRequest>, 'known' | 'empty' | 'fallback', object]>([
  [
    "the starter's model and effort are inherited",
    { starter },
    'known',
    { runningModelId: 'large', effort: { value: 'high' } },
  ],
  [
    'another model inherits no effort',
    { starter, modelId: 'small' },
    'known',
    { effort: { value: null, effortDefaulted: true } },
  ],
  ['a model that is not offered', { modelId: 'huge' }, 'known', refusal('Allowed: small, large.')],
  ['a borrowed catalogue checks nothing', { modelId: 'huge' }, 'fallback', { modelId: 'huge' }],
  [
    "a preset's model that can't be checked",
    { preset: { name: 'Deep', overrides: starter } },
    'empty',
    refusal('Preset "Deep" selects a model'),
  ],
  [
    'an effort that a terminal cannot take',
    { strategy: 'terminal', effort: 'low' },
    'known',
    refusal('takes no effort'),
  ],
])('%s', (_name, request, known, pick) => {
  // The row's request is spread last, so it can replace the strategy, as the terminal row does.
  const whole = {
    target: { name: 'Agent' } as AgentAdapter,
    strategy: 'acp',
    defaultModelId: null,
    ...request,
  } as const
  expect(pickSessionModel(whole, known === 'empty' ? undefined : catalog, known === 'fallback')).toMatchObject(pick)
})
