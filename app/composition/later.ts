/**
 * Stands for a service that is built further down. Nothing may be read from it before that, which no factory does:
 * callbacks come later.
 */
export function later<Service extends object>(service: () => Service): Service {
  return new Proxy({} as Service, { get: (_target, name) => Reflect.get(service(), name) as unknown });
}
