/** False builds an app that sends no purchase and opens no payment page, whatever the service allows. */
export const APP_PAYMENT_ENABLED: boolean = true;
