import type { TypedSchema, TypedSchemaError } from 'vee-validate'
import type { z } from 'zod'

/**
 * Lets a form be validated by a zod schema:
 *
 *   const form = useForm({ validationSchema: formSchema(z.object({ name: z.string().min(1) })) })
 *
 * Defaults of the schema's own fields fill initial values that the caller leaves out.
 */
export function formSchema<Schema extends z.ZodType>(
  schema: Schema,
): TypedSchema<z.input<Schema>, z.output<Schema>> {
  return {
    __type: 'VVTypedSchema',
    async parse(values) {
      const result = await schema.safeParseAsync(values)
      return result.success
        ? { value: result.data, errors: [] }
        : { errors: errorsByPath(result.error.issues) }
    },
    cast: (values) => ({ ...defaultsOf(schema), ...(values as object) }) as z.input<Schema>,
  }
}

/** One entry for each field, its messages in the order of the rules. */
function errorsByPath(issues: readonly z.core.$ZodIssue[]): TypedSchemaError[] {
  const messages = new Map<string, string[]>()
  for (const issue of issues) {
    const path = fieldPath(issue.path)
    messages.set(path, [...(messages.get(path) ?? []), issue.message])
  }
  return [...messages].map(([path, errors]) => ({ path, errors }))
}

/** The way fields are named in templates: `servers[0].name`. */
function fieldPath(path: readonly PropertyKey[]) {
  return path.reduce<string>(
    (name, step) =>
      typeof step === 'number' ? `${name}[${step}]` : name ? `${name}.${String(step)}` : String(step),
    '',
  )
}

function defaultsOf(schema: z.ZodType): Record<string, unknown> {
  const shape: Record<string, z.ZodType> =
    'shape' in schema ? (schema.shape as Record<string, z.ZodType>) : {}
  return Object.fromEntries(
    Object.entries(shape)
      .filter(([, field]) => field.def.type === 'default')
      .map(([name, field]) => [name, field.parse(undefined)]),
  )
}
