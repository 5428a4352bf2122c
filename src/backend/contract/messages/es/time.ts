/*
 * Expresses ages and durations in Spanish, in a relative «hace…» form, a long form and a short
 * one.
 */
import type { TranslationOf } from '../catalog.ts'
import type { time as english } from '../en/time.ts'

/**
 * Abbreviations such as «d» and «min» need a single form, but months and years are written out
 * even when short and so need two. Joined texts nest: unitPair makes «1 hora y 5 minutos», and
 * relativeAgoLong turns that into «hace 1 hora y 5 minutos».
 */
export const time: TranslationOf<typeof english> = {
  'time.daysAgo': { one: 'hace {count} día', other: 'hace {count} días' },
  'time.daysLong': { one: '{count} día', other: '{count} días' },
  'time.daysShort': '{count} d',
  'time.hoursAgo': { one: 'hace {count} hora', other: 'hace {count} horas' },
  'time.hoursLong': { one: '{count} hora', other: '{count} horas' },
  'time.hoursShort': '{count} h',
  'time.justNow': 'ahora mismo',
  'time.justNowShort': 'ahora',
  'time.minutesAgo': { one: 'hace {count} minuto', other: 'hace {count} minutos' },
  'time.minutesLong': { one: '{count} minuto', other: '{count} minutos' },
  'time.minutesShort': '{count} min',
  'time.monthsAgo': { one: 'hace {count} mes', other: 'hace {count} meses' },
  'time.monthsLong': { one: '{count} mes', other: '{count} meses' },
  'time.monthsShort': { one: '{count} mes', other: '{count} meses' },
  'time.relativeAgoLong': 'hace {time}',
  'time.secondsShort': '{count} s',
  'time.today': 'hoy',
  'time.unitPair': '{first} y {second}',
  'time.yearsAgo': { one: 'hace {count} año', other: 'hace {count} años' },
  'time.yearsLong': { one: '{count} año', other: '{count} años' },
  'time.yearsShort': { one: '{count} año', other: '{count} años' },
  'time.yesterday': 'ayer',
}
