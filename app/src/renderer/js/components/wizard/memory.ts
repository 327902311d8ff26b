/*
 * Lets the player set the default memory for the game, and meanwhile looks for Java. The slider
 * starts at the saved setting and writes its changes back there, so the step needs no gate. The
 * Java line is filled in later, and the step appears without waiting for it.
 */
import { advisedMemory, usualMemory } from '../../../../shared/defaults.js'
import { machineMemory, memoryRange } from '../../app/instances.js'
import { getApi, setSetting, settings } from '../../app/state.js'
import { formatCount, formatMemory, setChildren } from '../../core/dom.js'
import { el, panel, type StatusItem, settingRow, slider, statusLine } from '../widgets/index.js'
import { stepBody } from './parts.js'

export function memoryStep(): HTMLElement {
  const machine = machineMemory()
  const range = memoryRange()
  // Called twice to make two handlers that differ only in `immediate`: false for `onInput`, true
  // for `onChange`.
  const write = (immediate: boolean) => (value: number) =>
    setSetting('java.maxMemoryMb', value, { immediate })
  const amount = slider({
    ...range,
    value: settings('java.maxMemoryMb'),
    format: formatMemory,
    onInput: write(false),
    onChange: write(true),
  })
  const java = el('div', {}, statusLine(['Looking for Java…']))
  // The `catch` stands before the last `then`, so a failed search also becomes a status line and
  // replaces the waiting text.
  getApi()
    ?.java.detect()
    .then(({ javas }) => describe(javas.length))
    .catch((): StatusItem => ({ text: 'Couldn’t check for Java. Play will find it.', tone: 'warn' }))
    .then(item => setChildren(java, statusLine([item])))

  return stepBody(
    panel({
      plain: true,
      body: settingRow({
        title: 'Memory for the game',
        hint: 'For every instance without its own setting.',
        control: amount,
        stack: true,
      }),
    }),
    el('div', { class: 'row' }, [
      java,
      el('span', { class: 'spacer' }),
      el('span', { class: 'note', text: `This computer has ${formatMemory(machine)}` }),
    ]),
    el('p', {
      class: 'note',
      text: `Up to ${formatMemory(advisedMemory(machine))} is good for this computer. Only large mod collections need more than ${formatMemory(usualMemory(machine))}.`,
    }),
  )
}

/**
 * Zero is no error, as Play can install Java, so it gets no tone; 1 or more gets `ok`.
 */
function describe(count: number): StatusItem {
  return count === 0
    ? { text: 'No Java yet. Play installs the right one.' }
    : { text: `${formatCount(count, 'Java version')} found. If none fits, Play installs one.`, tone: 'ok' }
}
