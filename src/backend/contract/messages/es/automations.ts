import type { TranslationOf } from '../catalog.ts'
import type { automations as english } from '../en/automations.ts'

export const automations: TranslationOf<typeof english> = {
  'automations.schedule.each.daily': 'Cada día',
  'automations.schedule.each.hourly': 'Cada hora',
  'automations.schedule.each.weekly': 'Cada semana',
  'automations.schedule.every.daily': { one: 'Cada día', other: 'Cada {count} días' },
  'automations.schedule.every.hourly': { one: 'Cada hora', other: 'Cada {count} horas' },
  'automations.schedule.every.weekly': { one: 'Cada semana', other: 'Cada {count} semanas' },
  'automations.schedule.preset.weekdays': 'De lunes a viernes',
  'automations.schedule.summary.days': '{every}: {days}',
  'automations.schedule.summary.minute': '{every}, en el minuto {minute}',
  'automations.source.schedule': 'Programación',
}
