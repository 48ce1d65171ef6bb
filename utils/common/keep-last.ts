/** Same inputs, same result: `make` runs again only for other inputs than last time. Nothing older is kept. */
export function keepLast<Inputs extends readonly unknown[], Result>(make: (...inputs: Inputs) => Result) {
  let last: { inputs: Inputs; result: Result } | null = null;
  return (...inputs: Inputs): Result => {
    if (!last?.inputs.every((input, at) => Object.is(input, inputs[at]))) last = { inputs, result: make(...inputs) };
    return last.result;
  };
}
