/** What the fixes of one run may cost, in calls of the model. */
export interface ResolutionBudget {
  spent(): number
  limit(): number
  exhausted(): boolean
  spend(): void
  notifyExhaustedOnce(callback: () => void): void
}

export function createResolutionBudget(limit: number): ResolutionBudget {
  let [spent, isNotified] = [0, false]
  return {
    spent: () => spent,
    limit: () => limit,
    exhausted: () => spent >= limit,
    spend() {
      spent++
    },
    notifyExhaustedOnce(callback) {
      if (isNotified) return
      isNotified = true
      callback()
    },
  }
}
