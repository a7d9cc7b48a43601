"""A Hermes to develop and test against."""

import argparse
import json
import os
import select
import sys

import gateway
import plugins
from conversation import Conversation
from places import Places
from sessions import Sessions


def main(words):
    first = argparse.ArgumentParser("hermes", add_help=False, allow_abbrev=False)
    first.add_argument("--profile")
    chosen, words = first.parse_known_args(words)
    places = Places(chosen.profile)
    places.home.mkdir(parents=True, exist_ok=True)
    if words == ["--version"]:
        print("Hermes 1.4.2")
    elif words == ["config", "path"]:
        print(places.configuration)
    elif words[:2] == ["plugins", "enable"]:
        plugins.enable(places, words[2])
    elif words[:2] == ["sessions", "export"]:
        print(json.dumps(Sessions(places).turns(words[2])))
    elif words[:1] == ["gateway"]:
        run_gateway(places, *words[1:])
    elif words and not words[0].startswith("-"):
        return run_plugin_command(places, words)
    else:
        chat = argparse.ArgumentParser("hermes")
        chat.add_argument("--resume")
        chat.add_argument("--oneshot", action="store_true")
        args = chat.parse_args(words)
        (answer_once if args.oneshot else converse)(places, args.resume)
    return 0


def run_plugin_command(places, words):
    parser = argparse.ArgumentParser("hermes")
    commands = parser.add_subparsers(dest="command")
    known = plugins.load(places, "cli").commands
    for name, (about, set_up, _) in known.items():
        set_up(commands.add_parser(name, help=about))
    args = parser.parse_args(words)
    return known[args.command][2](args)


def run_gateway(places, what, _option=None, resume=None):
    if what == "run":
        gateway.run(places)
    elif not gateway.is_running(places):
        sys.exit("The gateway isn't running.")
    elif what == "send":
        print(json.dumps(gateway.ask(places, {"message": sys.stdin.read(), "resume": resume})))


def answer_once(places, resume):
    """One message without its user."""
    conversation = Conversation(Sessions(places), plugins.load(places, "oneshot"), resume)
    print(json.dumps(conversation.say(sys.stdin.read())))


def converse(places, resume):
    conversation = Conversation(Sessions(places), plugins.load(places, "cli"), resume)
    print(json.dumps({"id": conversation.id}), flush=True)
    for message in typed():
        print(json.dumps(conversation.say(message)), flush=True)


def typed():
    """What is pasted arrives at once, and is one message with all its lines."""
    while text := os.read(0, 65_536):
        while select.select([0], [], [], 0.05)[0] and (more := os.read(0, 65_536)):
            text += more
        yield text.decode().strip("\n")


if __name__ == "__main__":
    sys.exit(main(sys.argv[1:]))
