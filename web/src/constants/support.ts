/** The help page of whoever runs the product. Set `VITE_SUPPORT_URL` for a build. */
export const SUPPORT_URL: string = import.meta.env.VITE_SUPPORT_URL || 'https://tavro.example.com/support'
