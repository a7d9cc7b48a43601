import gateway
from places import own_places


def activate_plugin_now(name, *, in_process=True):
    """A running gateway goes on with what it has loaded, until it is told."""
    places = own_places()
    if gateway.is_running(places):
        gateway.ask(places, {"reload": name})
