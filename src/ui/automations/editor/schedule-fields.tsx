/*
 * Draws the form for when an automation runs and previews its next runs. The component holds no
 * schedule itself: an edit builds a whole new schedule and passes it to `onChange`, and the parent
 * sends it back as a prop. The chosen preset and the upcoming times are worked out again from that
 * prop on each render, so they follow edits made through the finer fields. While `rawRule` is
 * given, the stored rule is shown as a hint and the preview is left out.
 */
import { useId } from 'react'
import { nextScheduleOccurrences } from '#common/schedules/occurrences.ts'
import {
  scheduleFrequencies,
  schedulePreset,
  weekdayCodes,
  type AutomationSchedule,
  type SchedulePreset,
} from '#common/schedules/schedule.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { TimeField } from '#ui/components/inputs/time-field/time-field.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../automations.module.css'
import { ListInput } from './list-input.tsx'

/**
 * The order matters twice: it is the order in the menu, and `presetOf` takes the first preset that
 * matches.
 */
const presets: readonly SchedulePreset[] = ['hourly', 'daily', 'weekdays', 'weekly', 'biweekly']
const shownTimes = 3

/**
 * Typing can exceed the `max` of the number field, so the limit is checked again before
 * occurrences are computed. An emptied field gives NaN, and since `NaN <= 99` is false, that ends
 * in an empty list as well. Keep this equal to the `max` in the form.
 */
const longestInterval = 99

/** Nothing for a schedule that is half written. */
export const nextRunTimes = (schedule: AutomationSchedule): number[] =>
  schedule.interval <= longestInterval ? nextScheduleOccurrences(schedule, shownTimes) : []

/**
 * Finds the preset by applying each one to the schedule and comparing the results, since no preset
 * name is kept in the schedule. Time, extra hours, zone and start date take no part, so changing
 * the time of a daily schedule leaves it "daily".
 */
const presetOf = (schedule: AutomationSchedule): SchedulePreset | 'custom' => {
  // Weekdays count only for a weekly frequency; otherwise `false` stands in their place, so days
  // left over from an earlier weekly choice can't spoil a match. Filtering `weekdayCodes` puts the
  // days in a fixed order and drops repeats, so the same days listed in another order serialise to
  // the same text.
  const shape = ({ frequency, interval, weekdays }: AutomationSchedule) =>
    JSON.stringify([
      frequency,
      interval,
      frequency === 'weekly' && weekdayCodes.filter((day) => weekdays.includes(day)),
    ])
  return presets.find((preset) => shape(schedulePreset(preset, schedule)) === shape(schedule)) ?? 'custom'
}

interface ScheduleFieldsProps {
  /**
   * `interval` may be NaN here: that is how an emptied number field is held, and it is shown as an
   * empty text again.
   */
  schedule: AutomationSchedule
  /** The rule that is stored, where this form can't hold it. */
  rawRule: string | undefined
  /**
   * Receives the complete schedule, not just the changed fields.
   */
  onChange: (schedule: AutomationSchedule) => void
}

export function ScheduleFields({ schedule, rawRule, onChange }: ScheduleFieldsProps) {
  const t = useTranslation()
  const id = useId()
  // Builds on the schedule of this render, so put changes that belong together into one call: a
  // second call in the same event would start from the old schedule and undo the first.
  const set = (changes: Partial<AutomationSchedule>) => onChange({ ...schedule, ...changes })
  // A click on a weekday flips that day alone: the filter keeps a day when exactly one of "is the
  // clicked one" and "was chosen" holds. With Monday and Wednesday chosen, clicking Wednesday
  // leaves Monday, and clicking Friday gives all three, in the order of `weekdayCodes`.
  const { frequency, interval, weekdays, time, extraHours, timezone, startDate } = schedule
  // The day names come from real dates, starting at 1 January 2023, a Sunday, which is the day at
  // index 0; index 3 gives 4 January, a Wednesday. Those dates are midnight in UTC, so the
  // formatter must use UTC too, or zones west of it would name the day before.
  const dayName = new Intl.DateTimeFormat(t.locale, { weekday: 'short', timeZone: 'UTC' })
  // No time zone is set here, so the preview shows the instants in the viewer's own zone, even
  // when the schedule names a different one.
  const moment = new Intl.DateTimeFormat(t.locale, {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: 'numeric',
    minute: '2-digit',
  })
  // An empty list covers both a schedule without further runs and one whose interval can't be
  // used; the status line has one text for both.
  const next = nextRunTimes(schedule)
  // "custom" is offered in the menu only while it is the current value, and picking it changes
  // nothing, as it describes no schedule to apply.
  const preset = presetOf(schedule)
  return (
    <div className={styles.fields}>
      {rawRule !== undefined && <p className={styles.hint}>{t('automations.schedule.rawRule', { rule: rawRule })}</p>}
      <div className={styles.pair}>
        <Field label={t('automations.schedule.preset.label')} htmlFor={`${id}-preset`}>
          <Select
            value={preset}
            onValueChange={(value) => value !== 'custom' && onChange(schedulePreset(value as SchedulePreset, schedule))}
          >
            <SelectTrigger id={`${id}-preset`}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {presets.map((value) => (
                <SelectItem key={value} value={value}>
                  {t(`automations.schedule.preset.${value}`)}
                </SelectItem>
              ))}
              {preset === 'custom' && <SelectItem value="custom">{t('automations.schedule.preset.custom')}</SelectItem>}
            </SelectContent>
          </Select>
        </Field>
        <Field label={t('automations.schedule.time')} htmlFor={`${id}-time`}>
          <TimeField id={`${id}-time`} value={time} onValueChange={(value) => set({ time: value })} />
        </Field>
        <Field label={t('automations.schedule.interval')} htmlFor={`${id}-interval`}>
          <Input
            id={`${id}-interval`}
            type="number"
            min={1}
            max={99}
            value={Number.isNaN(interval) ? '' : interval}
            onChange={(event) => set({ interval: event.target.valueAsNumber })}
          />
        </Field>
        <Field label={t('automations.schedule.unit')} htmlFor={`${id}-unit`}>
          <Select
            value={frequency}
            onValueChange={(value) => set({ frequency: value as AutomationSchedule['frequency'] })}
          >
            <SelectTrigger id={`${id}-unit`}>
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {scheduleFrequencies.map((value) => (
                <SelectItem key={value} value={value}>
                  {t(`automations.schedule.frequency.${value}`)}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </Field>
      </div>
      {frequency === 'weekly' && (
        <div role="group" aria-label={t('automations.schedule.days')} className={styles.days}>
          {[...weekdayCodes.slice(1), weekdayCodes[0]].map((code) => (
            <button
              key={code}
              type="button"
              aria-pressed={weekdays.includes(code)}
              onClick={() =>
                set({
                  weekdays: weekdayCodes.filter((day) => (day === code) !== weekdays.includes(day)),
                })
              }
            >
              {dayName.format(Date.UTC(2023, 0, 1 + weekdayCodes.indexOf(code)))}
            </button>
          ))}
        </div>
      )}
      <div className={styles.pair}>
        {frequency !== 'hourly' && (
          <Field label={t('automations.schedule.extraHours')} htmlFor={`${id}-extra`} optional>
            <ListInput
              id={`${id}-extra`}
              placeholder="14, 18"
              values={extraHours.map(String)}
              onValuesChange={(values) => {
                // `parseInt` reads leading digits, so "14:30" counts as 14. Text without a number
                // gives NaN, which fails both comparisons and drops out together with hours
                // outside 0 to 23.
                const hours = values.map((value) => Number.parseInt(value, 10)).filter((hour) => hour >= 0 && hour < 24)
                // "14, 25, x, 14" arrives here as [14, 14] and is stored as [14]. The text in the
                // field stays as typed.
                set({ extraHours: [...new Set(hours)] })
              }}
            />
          </Field>
        )}
        <Field label={t('automations.schedule.start')} htmlFor={`${id}-start`}>
          <Input
            id={`${id}-start`}
            type="date"
            value={startDate}
            onChange={(event) => set({ startDate: event.target.value })}
          />
        </Field>
        <Field label={t('automations.schedule.zone')} htmlFor={`${id}-zone`}>
          <Input
            id={`${id}-zone`}
            list={`${id}-zones`}
            spellCheck={false}
            value={timezone}
            onChange={(event) => set({ timezone: event.target.value })}
          />
          <datalist id={`${id}-zones`}>
            {Intl.supportedValuesOf('timeZone').map((zone) => (
              <option key={zone} value={zone} />
            ))}
          </datalist>
        </Field>
      </div>
      {rawRule === undefined && (
        <p role="status" className={styles.hint}>
          {next.length > 0
            ? t('automations.schedule.next', { times: next.map((instant) => moment.format(instant)).join(' · ') })
            : t('automations.schedule.never')}
        </p>
      )}
    </div>
  )
}
