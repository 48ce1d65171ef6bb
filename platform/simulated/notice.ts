/** Printed where an engine is only played. An Android bundle must never hold this text. */
export const SIMULATED_ENGINE_NOTICE = 'Simulated tunnel engine: no traffic is tunnelled in this browser.';
