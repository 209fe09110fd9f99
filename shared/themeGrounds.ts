/** The ground that each theme draws its first screens on. */
export const themeGrounds = { light: '#ffffff', dark: '#131518', aura: '#151321' } as const;
