import { type ArgSpec, INVOKE } from '../../shared/channels.js'
import { LIMITS } from '../../shared/constants.js'

/** The values of a request by parameter name. Optional ones that weren't sent are `undefined`. */
type CheckedArgs = Record<string, unknown>

export class ValidationError extends Error {
  override readonly name = 'ValidationError'
  readonly code = 'E_VALIDATION'
  readonly channel: string

  constructor(channel: string, message: string) {
    super(message)
    this.channel = channel
  }
}

/** Far more members than the largest permitted value can have. */
const MOST_MEMBERS = 300_000

const SPECS = new Map<string, readonly ArgSpec[]>(Object.entries(INVOKE))

export function specFor(channel: string): readonly ArgSpec[] | undefined {
  return SPECS.get(channel)
}

/** Turns the list of arguments that a page sent into a record, or refuses the request. */
export function validate(channel: string, sent: unknown): CheckedArgs {
  const specs = specFor(channel)
  if (!specs) throw new ValidationError(channel, `There is no request "${channel}".`)
  const values: unknown[] = Array.isArray(sent) ? sent : []
  if (values.length > specs.length) {
    throw new ValidationError(channel, `Too many arguments: this request takes ${specs.length}.`)
  }
  const args: CheckedArgs = {}
  for (const [index, spec] of specs.entries()) args[spec.name] = checkValue(channel, spec, values[index])

  const [only] = specs
  if (specs.length === 1 && only?.type === 'record') args[only.name] = unwrap(args[only.name], only.name)
  return args
}

export function checkValue(channel: string, spec: ArgSpec, value: unknown): unknown {
  const { name, type, optional, maxLength, values, min, max } = spec
  const refuse = (reason: string) => new ValidationError(channel, `${name} ${reason}.`)
  if (value === undefined || value === null) {
    if (optional) return undefined
    throw refuse('is missing')
  }
  switch (type) {
    case 'text':
      if (typeof value !== 'string') throw refuse('must be a text')
      if (maxLength && value.length > maxLength) throw refuse(`is longer than ${maxLength} characters`)
      if (values && !values.includes(value)) throw refuse(`must be one of ${values.join(', ')}`)
      return value
    case 'numeric': {
      const number = Number(value)
      if (!Number.isFinite(number)) throw refuse('must be a number')
      if (min !== undefined && number < min) throw refuse(`must be at least ${min}`)
      if (max !== undefined && number > max) throw refuse(`must be at most ${max}`)
      return number
    }
    case 'flag':
      if (typeof value !== 'boolean') throw refuse('must be true or false')
      return value
    case 'record':
      if (typeof value !== 'object') throw refuse('must be an object')
      break
    case 'list':
      if (!Array.isArray(value)) throw refuse('must be a list')
      break
  }
  const size = jsonLength(value)
  if (size === undefined) throw refuse('could not be serialised')
  if (size > (spec.maxSize ?? LIMITS.ipcPayloadBytes)) {
    throw refuse(`is too large (${Math.round(size / 1024)} KiB)`)
  }
  return value
}

/** Pages may pass a record directly or under its parameter's name: `{…}` or `{ patch: {…} }`. */
function unwrap(value: unknown, name: string): unknown {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  const [entry, ...more] = Object.entries(value)
  if (!entry || more.length > 0) return value
  const [key, inner] = entry
  return key === name && typeof inner === 'object' && inner !== null ? inner : value
}

/** The length of the value as JSON text; undefined if it has cycles or members that JSON can't hold. */
function jsonLength(value: unknown): number | undefined {
  let members = 0
  const count = (_name: string, member: unknown) => {
    // Lists that contain the same list over and over take little memory, but writing them out would never
    // end.
    if (++members > MOST_MEMBERS) throw new RangeError('Too many members')
    return member
  }
  try {
    return JSON.stringify(value, count)?.length ?? 0
  } catch {
    return undefined
  }
}
