import { flushPromises, mount } from '@vue/test-utils'
import { describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { Input } from '../inputs'
import * as fields from './index'

describe('Field', () => {
  const template = `<Field id="f" :invalid="invalid">
      <FieldLabel>Name</FieldLabel><FieldControl><Input /></FieldControl>
      <FieldError v-if="error">{{ error }}</FieldError>
    </Field>`
  const props = { invalid: Boolean, error: String }

  it('ties the control to its error for as long as the error shows', async () => {
    const field = mount({ components: { ...fields, Input }, props, template })
    const input = field.find('input')
    expect(field.find('label').attributes('for')).toBe('f')
    expect(input.attributes('id')).toBe('f')
    expect(input.attributes('aria-describedby')).toBeUndefined()
    expect(input.attributes('aria-invalid')).toBeUndefined()

    await field.setProps({ error: 'Too long' })
    expect(input.attributes()).toMatchObject({ 'aria-invalid': 'true', 'aria-describedby': 'f-error' })
    expect(field.find('#f-error').text()).toBe('Too long')
    expect(field.attributes('data-invalid')).toBe('')

    await field.setProps({ error: undefined })
    expect(input.attributes('aria-invalid')).toBeUndefined()
    expect(field.attributes('data-invalid')).toBeUndefined()
  })

  it('can be invalid without an error text', () => {
    const field = mount({ components: { ...fields, Input }, props, template }, { props: { invalid: true } })
    expect(field.find('input').attributes('aria-invalid')).toBe('true')
    expect(field.find('input').attributes('aria-describedby')).toBeUndefined()
  })

  it('works in pieces outside a field', () => {
    const error = mount(fields.FieldError, { slots: { default: 'No' } })
    expect(error.attributes('id')).toBeUndefined()
    const label = mount(fields.FieldLabel, {
      props: { required: true, optional: true },
      slots: { default: 'A' },
    })
    expect(label.text()).toBe('A*')
  })
})

describe('form', () => {
  const schema = z.object({
    name: z.string().min(2, 'Too short'),
    port: z.number().default(80),
    servers: z.array(z.object({ url: z.url('No address') })).default([]),
  })

  it('shows the message of the schema, and submits what it parsed', async () => {
    const onSubmit = vi.fn()
    const form = mount({
      components: { ...fields, Input },
      setup() {
        const { handleSubmit } = fields.useForm({
          validationSchema: fields.formSchema(schema),
          initialValues: { name: '' },
        })
        return { submit: handleSubmit((values) => onSubmit(values)) }
      },
      template: `<form @submit="submit"><FormField v-slot="{ componentField }" name="name"><FormItem>
          <Label>Name</Label><FormControl><Input v-bind="componentField" /></FormControl><FormMessage />
        </FormItem></FormField></form>`,
    })
    const input = form.find('input')
    const [id] = input.attributes('id')!.split('-form-item')
    expect(input.attributes('aria-invalid')).toBe('false')
    expect(form.find('label').attributes('for')).toBe(input.attributes('id'))
    expect(form.find('p').exists()).toBe(false)

    await form.trigger('submit')
    await vi.waitFor(() => expect(form.find('p').text()).toBe('Too short'))
    expect(form.find('p').attributes('id')).toBe(`${id}-form-item-message`)
    expect(input.attributes()).toMatchObject({
      'aria-invalid': 'true',
      'aria-describedby': `${id}-form-item-description ${id}-form-item-message`,
    })

    await input.setValue('shop')
    await form.trigger('submit')
    await flushPromises()
    await vi.waitFor(() => expect(onSubmit).toHaveBeenCalledWith({ name: 'shop', port: 80, servers: [] }))
  })

  it('names nested fields the way templates do', async () => {
    const { errors } = await fields.formSchema(schema).parse({ name: 'ab', servers: [{ url: 'x' }] })
    expect(errors).toEqual([{ path: 'servers[0].url', errors: ['No address'] }])
  })

  it('says where its parts belong', () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    expect(() => mount(fields.FormControl)).toThrow('useFormField should be used within <FormField>')
  })
})
