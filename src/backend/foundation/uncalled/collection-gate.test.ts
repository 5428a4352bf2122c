/*
 * Drives the gate through sequences of credential changes and answers of the account service. Each
 * case starts from stored state, runs its steps on a new gate, then compares the verdict and how
 * often `onChange` ran. The count matters because one step alters the state without a report.
 */
import { expect, test } from 'vitest'
import { createCollectionGate, type CollectionGate } from './collection-gate.ts'

const flags = [{ key: 'usage-collection', enabled: true }]
const anna = { flags, accountId: 'anna' }

test.each<{
  name: string
  persisted?: typeof anna | { flags: undefined; accountId: null }
  steps: (gate: CollectionGate) => void
  allowed: boolean
  changes: number
}>([
  { name: 'stored flags count from the start', steps: () => {}, allowed: true, changes: 0 },
  { name: 'signing out forgets them', steps: (gate) => gate.credentialChanged(false), allowed: false, changes: 1 },
  {
    name: 'a new credential of the same account keeps them',
    steps(gate) {
      gate.credentialChanged(true)
      gate.settle({ accountId: 'anna' })
    },
    allowed: true,
    changes: 2,
  },
  {
    name: 'another account drops them',
    steps: (gate) => gate.settle({ accountId: 'ben' }),
    allowed: false,
    changes: 1,
  },
  {
    name: 'an unknown account changes nothing',
    steps: (gate) => gate.settle({ accountId: null }),
    allowed: true,
    changes: 0,
  },
  {
    name: 'the first account is adopted silently',
    persisted: { flags: undefined, accountId: null },
    steps(gate) {
      // Adopts the account without a report; the second answer then finds the same account and
      // reports the 1 change.
      gate.settle({ accountId: 'anna' })
      gate.settle({ accountId: 'anna' })
    },
    allowed: false,
    changes: 1,
  },
  {
    name: 'but not while it is open whose credential it is',
    persisted: { flags: undefined, accountId: null },
    steps(gate) {
      // Reports the 1 change and leaves the account open, so both answers below are passed over.
      // Had the first been adopted, the second would report again.
      gate.credentialChanged(true)
      gate.settle({ accountId: 'anna' })
      gate.settle({ accountId: 'anna' })
    },
    allowed: false,
    changes: 1,
  },
])('$name', ({ persisted = anna, steps, allowed, changes }) => {
  let heard = 0
  const gate = createCollectionGate({ persisted, onChange: () => heard++ })
  steps(gate)
  expect({ allowed: gate.collectionAllowed(), changes: heard }).toEqual({ allowed, changes })
})
