import logo from './logo.svg?inline';

/** The product's mark, 295 by 346. */
export const appLogo = logo;
